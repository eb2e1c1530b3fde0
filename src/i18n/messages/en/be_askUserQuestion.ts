/**
 * Explains to the model how to fill in a question card and when asking is justified. Positions
 * count from 0, so the last of three choices is 2, and the alternatives use the same counting as
 * the recommendation. Choices may be missing only when typed answers are allowed, which also
 * replaces an "Other" choice. The limit on questions comes in through {max}, but three choices and
 * 40 characters are written into the text and must be edited here if those limits change.
 */
export default {
  'be_askUserQuestion.allowFreeTextDesc': 'True to let the user type an answer, also instead of choosing one.',
  'be_askUserQuestion.allowMultipleDesc': 'True if several choices may be picked.',
  'be_askUserQuestion.altIndicesDesc':
    'Positions of choices that are good alternatives to the recommended one, from 0.',
  'be_askUserQuestion.choicesDesc':
    'Up to three short, different answers to pick from. They may only be missing with allowFreeText. Add none like "Other": set allowFreeText.',
  'be_askUserQuestion.placeholderDesc': 'Hint in the empty field for typed answers, at most 40 characters.',
  'be_askUserQuestion.questionItemDesc':
    'One clear question that can be understood without the rest of the conversation.',
  'be_askUserQuestion.questionsDesc':
    'The questions of the card, at most {max}. Ask together what you need to know together.',
  'be_askUserQuestion.recommendedIndexDesc': 'Position of the choice that you recommend, from 0.',
  'be_askUserQuestion.summaryHintDesc': 'A few words that name the answer in the summary.',
  'be_askUserQuestion.toolDescription':
    "Ask the user short questions in a card and wait for the answers. Use it when a decision is the user's and changes what you do next, not for what you can find out yourself. If it is dismissed, go on with your best judgment.",
};
