/*
 * Derives the shown title of a session row, passing routineTitle on only when it is not empty.
 */
import type { Translate } from '../../../../i18n/runtime.ts';
import { deriveSessionTitle } from '../../../../shared/session-title.ts';
import type { SessionRow } from './sessions-list.ts';

export const sessionName = ({ id, title, routineTitle }: SessionRow, t: Translate): string =>
  deriveSessionTitle({ sessionId: id, title, ...(routineTitle && { routineTitle }) }, t);
