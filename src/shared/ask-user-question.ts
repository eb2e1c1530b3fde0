// What an agent asks the user while its turn waits for the answer.
export interface AskUserQuestion {
  question: string;
  choices: readonly string[];
  recommendedIndex?: number;
  altIndices?: readonly number[];
  allowMultiple?: true;
  allowFreeText?: true;
  placeholder?: string;
  /** Names the answer in summaries. */
  summaryHint?: string;
}

export interface AskUserQuestionRequest {
  id: string;
  sessionId: string;
  questions: readonly AskUserQuestion[];
  createdAt: number;
}
