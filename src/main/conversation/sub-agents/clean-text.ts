import { stripVTControlCharacters } from 'node:util';
import { displaySafeLabel } from '../../../shared/display-safe-text.ts';

const CONTROL_CHARACTERS = /[[\p{Cc}]--[\t\n\r]]/gv;
const MAX_TITLE_CHARS = 120;

/** What agents write to each other is shown to people too, who must see all that it says. */
export const cleanText = (text: string): string =>
  stripVTControlCharacters(text).replace(CONTROL_CHARACTERS, '').trim();

export const childTitle = (title: string): string => displaySafeLabel(title, MAX_TITLE_CHARS);
