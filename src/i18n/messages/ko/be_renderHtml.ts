/**
 * Describes in Korean, for the model, a tool that shows a small self-written page. The height text
 * takes its range and default from {min}, {max} and {default}, so no number is fixed here.
 */
export default {
  'be_renderHtml.propHeightDescription': '보기의 높이(픽셀)이며 {min}~{max}입니다. 없으면 {default}입니다.',
  'be_renderHtml.propHtmlDescription':
    '인라인 스타일을 쓴 페이지 본문입니다. 어두운 바탕에 표시되며, 외부에서 아무것도 불러오지 않고 링크는 이동하지 않습니다.',
  'be_renderHtml.propTitleDescription': '사용자에게 페이지를 알려 주는 짧은 제목입니다.',
  'be_renderHtml.toolDescription':
    '표, 차트, 서식 있는 보고서처럼 직접 작성한 작은 페이지를 사용자에게 보여 줍니다. 형태가 중요할 때 쓰고, 글은 Markdown으로 답하십시오.',
};
