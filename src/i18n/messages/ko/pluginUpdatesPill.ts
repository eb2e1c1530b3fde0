/**
 * Labels the plugin update pill. The singular texts spell out their number or omit it, so they
 * take no {count}.
 */
export default {
  'pluginUpdatesPill.pillLabelOne': '업데이트 1개',
  'pluginUpdatesPill.pillLabelMany': '업데이트 {count}개',
  'pluginUpdatesPill.summaryOne': '확인할 업데이트가 있습니다:',
  'pluginUpdatesPill.summaryMany': '확인할 업데이트가 {count}개 있습니다:',
  'pluginUpdatesPill.pillAriaLabel': '플러그인 업데이트 검토',
  'pluginUpdatesPill.skipTitle': '나중에',
  'pluginUpdatesPill.skipAriaLabel': '플러그인 업데이트 나중에 하기',
};
