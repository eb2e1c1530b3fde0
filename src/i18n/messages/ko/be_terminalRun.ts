/**
 * Describes in Korean a tool that types one line into a live terminal, and words its unusual
 * outcomes. The texts separate nothing typed, typed but start unconfirmed, a different command
 * run, and still running, since each calls for a different next step. After the wait ends the
 * command carries on, so the model is sent to terminal_read with {blockId} instead of running it
 * again. The different-command texts tell it to stop and inform the user.
 */
export default {
  'be_terminalRun.toolDescription':
    '실행 중인 터미널에 명령 한 줄을 입력하고 끝나기를 기다립니다. 터미널은 샌드박스 안에 있는 이 대화의 전용 터미널이며 명령 사이에 폴더와 변수를 유지합니다. 사용자 터미널의 대화에서는 그 터미널에 입력하며 매번 사용자에게 묻습니다. 일반 명령에는 bash를, 셸의 상태가 중요할 때 이 도구를 사용하세요.',
  'be_terminalRun.commandDescription':
    'zsh와 bash에서 같은 뜻인 한 줄입니다. 별칭, 함수, exec, exit, source처럼 셸 자체를 바꾸면 안 됩니다. 변수는 따옴표로 묶으세요.',
  'be_terminalRun.tabIdDescription': '이 터미널이 맞는지 확인할 때만 지정합니다.',
  'be_terminalRun.waitSecondsDescription':
    '명령이 끝나기를 기다리는 시간입니다. 지정하지 않으면 {defaultWait}초, 최대 {maxWait}초입니다. 그 뒤에도 명령은 계속 실행됩니다.',
  'be_terminalRun.hostNoPromptYet':
    '터미널 {tabId}의 셸이 아직 프롬프트를 알리지 않았습니다. 아무것도 입력하지 않았습니다.',
  'be_terminalRun.notFoundHandler': '셸이 알 수 없는 명령을 검색합니다',
  'be_terminalRun.notVerified':
    '터미널 {tabId}에 명령을 입력했지만 셸이 시작을 알리지 않았습니다. 계속하기 전에 터미널을 읽으세요.',
  'be_terminalRun.ranDifferentCommand':
    '터미널 {tabId}의 셸이 승인된 명령과 다른 명령을 실행했습니다. 사용자에게 알리고 계속하지 마세요.',
  'be_terminalRun.hostRanDifferentCommand':
    '사용자 터미널 {tabId}의 셸이 승인된 명령과 다른 명령을 실행했습니다. 사용자에게 알리고 계속하지 마세요.',
  'be_terminalRun.hostInterrupted':
    '사용자가 터미널 {tabId}을(를) 되찾았거나 터미널이 닫혔습니다. 이후의 출력은 읽을 수 없습니다.',
  'be_terminalRun.stillRunning':
    '터미널 {tabId}에서 명령이 아직 실행 중입니다. 나중에 terminal_read로 블록 {blockId}을(를) 읽으세요.',
};
