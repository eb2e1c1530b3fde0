/**
 * Tells how a followed terminal command was contained: sandboxed, unconfined or in a disposable
 * container. Two further texts cover commands that cannot be followed or were missed.
 */
export default {
  'terminalObservation.sandbox.isolated': 'Ran in the sandbox: only the allowed folders and hosts were in reach',
  'terminalObservation.sandbox.unconfined': 'Ran without a sandbox, with all that your account may do',
  'terminalObservation.sandbox.disposable': 'Ran in a container that is thrown away afterwards',
  'terminalObservation.unavailable': 'The commands that run in terminals cannot be followed here.',
  'terminalObservation.resync-required': 'Some commands were missed. Open the conversation again to follow them.',
};
