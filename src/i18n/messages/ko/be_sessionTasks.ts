/**
 * Describes in Korean a tool that keeps a short task list for long work. Action names and
 * in_progress are literal argument values. Task numbers start at 1, so an after value of 0 means
 * the front of the list and leaving it out means the end.
 */
export default {
  'be_sessionTasks.actionDesc':
    'create는 목록 전체를 새로 만들고, add는 할 일을 끼워 넣고, edit은 하나를 바꾸고, complete는 하나를 완료로 표시하고, delete는 하나를 지우고, list는 모두 보여 줍니다.',
  'be_sessionTasks.afterDesc': 'add용: 새 할 일을 넣을 앞 할 일의 번호입니다. 0은 맨 앞이고, 없으면 맨 뒤입니다.',
  'be_sessionTasks.indexDesc': 'edit, complete, delete용: 할 일의 번호입니다(1부터).',
  'be_sessionTasks.statusDesc': 'edit용: 지금 하고 있는 할 일은 in_progress입니다.',
  'be_sessionTasks.stepsDesc': 'create와 add용: 쉼표로 나눈 할 일들입니다.',
  'be_sessionTasks.textDesc': 'edit용: 할 일의 새 내용입니다.',
  'be_sessionTasks.toolDescription':
    '긴 작업의 단계를 짧은 목록으로 관리합니다. 사용자는 입력창 위에서 목록을 봅니다. 여러 단계의 일을 시작할 때 만들고, 지금 하는 단계를 표시하고, 정말 끝난 단계만 완료로 표시하십시오.',
};
