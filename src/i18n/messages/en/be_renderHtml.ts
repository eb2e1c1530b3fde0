/**
 * Tells the model when and how to show a small page. The height limits arrive through slots, so
 * 100, 800 and 400 read "100 to 800. 400 when absent." Styles have to be inline because nothing is
 * loaded from elsewhere.
 */
export default {
  'be_renderHtml.propHeightDescription': 'Height of the view in pixels, {min} to {max}. {default} when absent.',
  'be_renderHtml.propHtmlDescription':
    'The content of the page body, with inline styles. It is shown on a dark ground; nothing is loaded from elsewhere, and links lead nowhere.',
  'be_renderHtml.propTitleDescription': 'A few words that name the page for the user.',
  'be_renderHtml.toolDescription':
    'Show the user a small page that you wrote, such as a table, a chart or a formatted report. Use it when the form matters; for text, answer in Markdown.',
};
