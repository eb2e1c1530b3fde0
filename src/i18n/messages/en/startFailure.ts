/**
 * Explains why startup failed and what to do before trying again. Where {path} is the obstacle,
 * the remedy offers QOR_HOME as a way to another folder; an unrecognised failure passes its
 * {reason} through instead.
 */
export default {
  'startFailure.title': 'Qor cannot start',
  'startFailure.alreadyRunning':
    'Another Qor, one without windows, works with {path}. End it, or set QOR_HOME to another folder, then start Qor again.',
  'startFailure.diskFull': "The disk that holds Qor's data is full. Free some space, then start Qor again.",
  'startFailure.notWritable':
    'Qor cannot write to {path}. Give your account the right to, or set QOR_HOME to another folder, then start Qor again.',
  'startFailure.notAFolder':
    '{path} should be a folder. Move away what is there, or set QOR_HOME to another folder, then start Qor again.',
  'startFailure.unknown': 'Something went wrong that Qor does not know: {reason}',
};
