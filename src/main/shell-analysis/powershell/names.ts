export { canonicalPowerShellName, isNativePowerShellProgram } from './catalogue.ts';
