/**
 * Describes a tool that types one line into a live terminal, and words the outcomes that need more
 * than plain output. They differ in what has already happened: under hostNoPromptYet nothing was
 * typed, under notVerified the line was typed but its start was not reported, and under
 * stillRunning it goes on and can be read later by {blockId}. Keep that difference in a rewording,
 * because it tells the model whether typing the command again could run it twice. notFoundHandler
 * is a clause without capital or full stop, so it reads only inside a longer sentence.
 */
export default {
  'be_terminalRun.toolDescription':
    "Type one command line into a live terminal and wait for it. The terminal is this conversation's own, in the sandbox; it keeps its folder and variables between commands. In the chat of one of the user's terminals, the command is typed into that terminal instead, and the user is asked each time. Use bash for ordinary commands, and this tool when the shell's state matters.",
  'be_terminalRun.commandDescription':
    'One line that means the same in zsh and bash. It must not change the shell itself: no aliases, functions, exec, exit or source. Quote variables.',
  'be_terminalRun.tabIdDescription': 'Only to make sure that it is this terminal. Leave it out otherwise.',
  'be_terminalRun.waitSecondsDescription':
    'How long to wait for the end of the command: {defaultWait} seconds unless given, at most {maxWait}. It goes on running afterwards.',
  'be_terminalRun.hostNoPromptYet':
    'The shell of terminal {tabId} has not shown a prompt yet that it reports. Nothing was typed.',
  'be_terminalRun.notFoundHandler': 'its shell starts a search for unknown commands',
  'be_terminalRun.notVerified':
    'The command was typed into terminal {tabId}, but the shell did not report that it began. Read the terminal before you go on.',
  'be_terminalRun.ranDifferentCommand':
    'The shell of terminal {tabId} ran another command than the approved one. Tell the user, and do not go on.',
  'be_terminalRun.hostRanDifferentCommand':
    "The shell of the user's terminal {tabId} ran another command than the approved one. Tell the user, and do not go on.",
  'be_terminalRun.hostInterrupted':
    'The user took terminal {tabId} back, or it was closed. What the command does from now on is not yours to read.',
  'be_terminalRun.stillRunning':
    'The command is still running in terminal {tabId}. Read block {blockId} with terminal_read later.',
};
