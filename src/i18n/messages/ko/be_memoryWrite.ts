/**
 * Explains in Korean why text holding a key or other secret was not remembered.
 */
export default {
  'be_memoryWrite.authorizationKeyRejected':
    '기억하지 않았습니다. 텍스트에 인증 키가 있습니다. 키는 메모리에 저장하지 않습니다.',
  'be_memoryWrite.credentialRejected':
    '기억하지 않았습니다. 텍스트에 비밀번호, 키 같은 비밀 정보가 있는 것 같습니다. 그 부분을 빼고 저장하세요.',
};
