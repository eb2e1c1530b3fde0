/**
 * Korean agent states; the exited key reads as stopped, not as finished.
 */
export default {
  'agentStatus.working': '작업 중',
  'agentStatus.blocked': '차단됨',
  'agentStatus.error': '오류',
  'agentStatus.exited': '중지됨',
};
