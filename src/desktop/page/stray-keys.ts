// Keys that an agent presses in a guest go to whatever has the keyboard. Should the user have taken it back to our own page
// in that very moment, they must do nothing here: they would answer in his place. They are dated back to the beginning of
// time, which no key of a user is.
const KEYS = ['keydown', 'keypress', 'keyup'] as const;

export const isAgentKey = (event: Event): boolean => event instanceof KeyboardEvent && event.timeStamp <= 0;

export function dropStrayKeys(): void {
  for (const type of KEYS)
    addEventListener(
      type,
      (event) => {
        if (!event.isTrusted || !isAgentKey(event)) return;
        event.preventDefault();
        event.stopImmediatePropagation();
      },
      { capture: true },
    );
}
