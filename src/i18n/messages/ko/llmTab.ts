/**
 * Names the default model choice of a command-line tool in Korean.
 */
export default {
  'llmTab.cliDefaultModel': '기본 모델',
};
