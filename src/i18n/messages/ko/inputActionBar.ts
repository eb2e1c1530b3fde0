/**
 * Labels the attach button, with a reason for each disabled state.
 */
export default {
  'inputActionBar.attachEnabled': '파일 첨부',
  'inputActionBar.attachDisabledLimit': '이 메시지에는 더 첨부할 수 없습니다',
  'inputActionBar.attachDisabledNoApiKey': '파일을 첨부하려면 API 키를 추가하세요',
};
