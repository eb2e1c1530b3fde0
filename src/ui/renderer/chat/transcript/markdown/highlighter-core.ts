// Named alone, so that the bundler leaves out the grammars that the package brings along.
export { createLowlight } from 'lowlight';
