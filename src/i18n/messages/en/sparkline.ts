/**
 * Placeholder text for a sparkline chart that has no data to draw.
 */
export default {
  'sparkline.noData': 'Nothing yet',
};
