import { useEffect, useState } from 'react';

/** Asks once the page is open, and again with every new question. Nothing until the answer is there. */
export function useAnswer<Answer>(ask: () => Promise<Answer>): Answer | 'failed' | undefined {
  const [answer, setAnswer] = useState<{ ask: unknown; value: Answer | 'failed' }>();
  useEffect(() => {
    let wanted = true;
    ask().then(
      (value) => wanted && setAnswer({ ask, value }),
      () => wanted && setAnswer({ ask, value: 'failed' }),
    );
    return () => void (wanted = false);
  }, [ask]);
  return answer?.value;
}
