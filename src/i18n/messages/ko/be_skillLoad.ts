/**
 * Words in Korean the loading of a skill, including an approval whose answer lasts until the skill
 * changes.
 */
export default {
  'be_skillLoad.approvalReason':
    '에이전트가 스킬 "{name}"의 지침을 따르려고 합니다. 선택한 답은 스킬이 바뀔 때까지 기억됩니다.',
  'be_skillLoad.skillNameDescription': '목록에 나온 스킬 이름입니다.',
  'be_skillLoad.toolDescription':
    '스킬의 지침을 이 대화에 불러옵니다. 스킬이 다루는 작업을 시작하기 전에 불러오고 그 지침을 따르십시오.',
};
