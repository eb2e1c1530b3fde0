/**
 * Explains why a hook does not run or did not end properly. A new or changed hook stays inactive
 * until the user accepts it, and the texts give the /permission hooks command for that, which must
 * match what the command understands. Running past the deadline {ms} and possibly leaving
 * something running are separate reports, because the second means effects may still occur. Setup
 * failures warn that protection by hooks may be missing.
 */
export default {
  'be_scriptHookRunner.changedSinceAccepted':
    '{name} is no longer what you accepted, so this hook does not run. Look at the file, then type /permission hooks to accept or disable it.',
  'be_scriptHookRunner.changedTitle': 'A hook was changed',
  'be_scriptHookRunner.configurationTitle': 'Hook configuration ({index}/{count})',
  'be_scriptHookRunner.confinementUnavailable': 'Hooks cannot run on this system: nothing here can end them for sure.',
  'be_scriptHookRunner.containedSettleDeadline': 'The hook did not end within {ms} ms ({code}).',
  'be_scriptHookRunner.containedTerminationUnverified': 'Something of the hook may still be running: {detail} ({code})',
  'be_scriptHookRunner.incomplete': 'Your hooks may not guard you: {reason}',
  'be_scriptHookRunner.incompleteTitle': 'Hooks could not be set up',
  'be_scriptHookRunner.notStarted': 'The hook could not be started: {reason}',
  'be_scriptHookRunner.quarantined':
    '{name} is new or was changed, so it does not run. To accept it, type /permission hooks accept {name}',
  'be_scriptHookRunner.quarantinedTitle': 'A hook awaits your review',
};
