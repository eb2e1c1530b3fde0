/**
 * Holds the placeholder text for a graph without data yet.
 */
export default {
  'sparkline.noData': '아직 없음',
};
