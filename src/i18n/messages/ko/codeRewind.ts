/**
 * Asks in Korean what to rewind: conversation, files or both. The limits text states how many
 * turns and how much storage file restoring covers.
 */
export default {
  'codeRewind.title': '이 메시지로 돌아갈까요?',
  'codeRewind.description': '이 메시지를 보내기 직전으로 되돌릴 대상을 선택하세요.',
  'codeRewind.limits':
    '파일은 대화마다 최근 {turns}차례까지 되돌릴 수 있습니다. 최대 {storage} MiB까지, 파일 하나는 {file} MiB까지 보관합니다.',
  'codeRewind.conversation': '대화만',
  'codeRewind.code': '파일만',
  'codeRewind.both': '대화와 파일 모두',
  'codeRewind.cancel': '취소',
};
