/**
 * Reports installs and removals. "을(를)" gives both particles because the ending of {target}
 * varies.
 */
export default {
  'useStatusBarInstall.installSuccess': '{target}을(를) 설치했습니다.',
  'useStatusBarInstall.installFailure': '{target}을(를) 설치하지 못했습니다: {error}',
  'useStatusBarInstall.uninstallSuccess': '{target}을(를) 제거했습니다.',
  'useStatusBarInstall.uninstallFailure': '{target}을(를) 제거하지 못했습니다: {error}',
};
