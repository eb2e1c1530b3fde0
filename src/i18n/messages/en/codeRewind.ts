/**
 * Words a dialog with three ways back: conversation, files or both. The {storage} and {file}
 * limits are given in MiB, so pass numbers in that unit.
 */
export default {
  'codeRewind.title': 'Go back to this message?',
  'codeRewind.description': 'Choose what goes back to the moment before this message was sent.',
  'codeRewind.limits':
    'Files can go back through the last {turns} turns of a conversation. Up to {storage} MiB are kept, and files of up to {file} MiB.',
  'codeRewind.conversation': 'Conversation only',
  'codeRewind.code': 'Files only',
  'codeRewind.both': 'Conversation and files',
  'codeRewind.cancel': 'Cancel',
};
