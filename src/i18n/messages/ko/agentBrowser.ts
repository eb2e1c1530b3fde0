/**
 * Korean labels for an agent-controlled browser tab and its two controls.
 */
export default {
  'agentBrowser.controlling': '에이전트가 이 탭을 제어 중',
  'agentBrowser.resume': '재개',
  'agentBrowser.stop': '중지',
};
