/**
 * Holds Korean session titles, preview fallbacks, goal validation errors and starter text for
 * memory documents. The two placeholders are parenthesised prompts telling the user what to write
 * there.
 */
export default {
  'be_memoryManager.sessionTitleShort': '대화 {id}',
  'be_memoryManager.sessionTitleWithRoutine': '루틴: {routineTitle}',
  'be_memoryManager.sessionPreviewEmpty': '아직 메시지가 없습니다',
  'be_memoryManager.sessionPreviewTooLarge': '대화가 너무 길어 미리 볼 수 없습니다',
  'be_memoryManager.goalEmpty': '목표 내용을 입력하세요.',
  'be_memoryManager.goalTooLong': '목표는 {max}자를 넘을 수 없습니다.',
  'be_memoryManager.urgentMemoryPlaceholder': '(Qor가 항상 기억해야 할 내용을 여기에 쓰세요.)',
  'be_memoryManager.referencesPlaceholder': '(Qor가 알아야 할 장소와 문서를 여기에 적으세요.)',
};
