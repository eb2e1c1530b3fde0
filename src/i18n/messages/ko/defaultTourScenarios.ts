/**
 * Gives the Korean wording of the first-start tour: a title and body for each of six steps, plus
 * four button labels that do not belong to a step. The bodies of steps 1 and 3 tell the user that
 * typing, or opening the command menu, moves the tour on, so they must agree with what advances
 * those steps.
 */
export default {
  'defaultTourScenarios.firstBootTitle': 'Qor 둘러보기',
  'defaultTourScenarios.firstBootStep1Title': '필요한 것을 말해 보세요',
  'defaultTourScenarios.firstBootStep1Body':
    '변경할 내용이나 질문, 목표를 적어 보세요. 입력하면 다음으로 넘어가며, 아직 전송되지는 않습니다.',
  'defaultTourScenarios.firstBootStep2Title': '작업 조건 정하기',
  'defaultTourScenarios.firstBootStep2Body': '여기서 파일을 첨부하고, 에이전트가 묻지 않고 할 수 있는 일을 정합니다.',
  'defaultTourScenarios.firstBootStep3Title': '모든 기능을 한 메뉴에서',
  'defaultTourScenarios.firstBootStep3Body':
    '명령, 스킬, 플러그인이 명령 메뉴에 모여 있습니다. 메뉴를 열면 다음으로 넘어갑니다.',
  'defaultTourScenarios.firstBootStep4Title': '대화 목록',
  'defaultTourScenarios.firstBootStep4Body':
    '대화는 프로젝트별로 보관됩니다. 검색으로 모든 대화의 내용을 찾을 수 있습니다.',
  'defaultTourScenarios.firstBootStep5Title': '내게 맞게 바꾸기',
  'defaultTourScenarios.firstBootStep5Body': '모델, 권한, 단축키, 화면 모양은 설정에서 바꿀 수 있습니다.',
  'defaultTourScenarios.firstBootStep6Title': '모델 고르기',
  'defaultTourScenarios.firstBootStep6Body': '답변할 모델을 고르세요. 대화 중에도 언제든지 바꿀 수 있습니다.',
  'defaultTourScenarios.skip': '건너뛰기',
  'defaultTourScenarios.back': '이전',
  'defaultTourScenarios.next': '다음',
  'defaultTourScenarios.done': '완료',
};
