/**
 * Explains why the app could not start and how to recover. QOR_HOME stays as written because it
 * names an environment variable, and unknown passes on the raw {reason}.
 */
export default {
  'startFailure.title': 'Qor를 시작할 수 없음',
  'startFailure.alreadyRunning':
    '창 없이 실행 중인 다른 Qor가 {path}을(를) 사용하고 있습니다. 그 Qor를 종료하거나 QOR_HOME을 다른 폴더로 지정한 뒤 다시 시작해 주세요.',
  'startFailure.diskFull': 'Qor의 데이터가 있는 디스크가 가득 찼습니다. 공간을 확보한 뒤 다시 시작해 주세요.',
  'startFailure.notWritable':
    'Qor가 {path}에 쓸 수 없습니다. 계정에 쓰기 권한을 주거나 QOR_HOME을 다른 폴더로 지정한 뒤 다시 시작해 주세요.',
  'startFailure.notAFolder':
    '{path}은(는) 폴더여야 합니다. 그 자리에 있는 파일을 옮기거나 QOR_HOME을 다른 폴더로 지정한 뒤 다시 시작해 주세요.',
  'startFailure.unknown': '알 수 없는 문제가 발생했습니다: {reason}',
};
