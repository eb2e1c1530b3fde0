/**
 * Describes in Korean a tool that reads one file belonging to a loaded skill.
 */
export default {
  'be_skillRead.resourcePathDescription': '불러온 스킬이 나열한 파일 경로입니다.',
  'be_skillRead.skillNameDescription': '이 대화에서 불러온 스킬의 이름입니다.',
  'be_skillRead.toolDescription': '불러온 스킬에 딸린 파일 하나를 읽습니다.',
};
