/**
 * Describes in Korean a tool that lists the skills available to load.
 */
export default {
  'be_skillList.toolDescription': '불러올 수 있는 스킬, 곧 특정한 작업을 위한 지침을 나열합니다.',
};
