export { canonicalPowerShellName, isNativePowerShellProgram } from './powershell/catalogue.ts';
