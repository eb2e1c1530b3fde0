/**
 * Korean install prompt; it warns that the restart interrupts the agents' work.
 */
export default {
  'be_autoUpdater.installTitle': '버전 {version}을(를) 설치할까요?',
  'be_autoUpdater.installDetail': 'Qor가 닫혔다가 다시 열립니다. 에이전트가 하고 있는 작업은 중단됩니다.',
  'be_autoUpdater.install': '설치',
};
