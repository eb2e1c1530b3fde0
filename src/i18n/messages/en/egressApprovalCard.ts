/**
 * Words the question whether a connection may be made, for a tool of the agent or for a program in
 * the user's terminal. The Shell variants of the warnings leave out the second sentence of the
 * general ones. localWarning is for an address known to be local, unverifiedWarning for one whose
 * target is not known.
 */
export default {
  'egressApprovalCard.title': 'Allow this connection?',
  'egressApprovalCard.body': 'The tool "{tool}" wants to connect to:',
  'egressApprovalCard.terminalBody': 'A program in your terminal wants to connect to:',
  'egressApprovalCard.localWarning':
    'This is a device in your own network or this computer. Others on it may not expect the agent.',
  'egressApprovalCard.localWarningShell': 'This is a device in your own network or this computer.',
  'egressApprovalCard.unverifiedWarning': 'It is not known where this address leads. It may be in your own network.',
  'egressApprovalCard.unverifiedWarningShell': 'It is not known where this address leads.',
  'egressApprovalCard.conversation': 'Conversation: {conversation}',
  'egressApprovalCard.revokeHint': 'You can take a lasting permission back in the permission settings.',
  'egressApprovalCard.revokeHintTerminal': 'You can take it back in the permission settings, under terminals.',
  'egressApprovalCard.invalid': 'This connection request is damaged. You can only deny it.',
};
