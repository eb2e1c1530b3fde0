import { join } from 'node:path';
import { appendDurablySync } from '../../files/durable-append.ts';
import {
  computeDailySeal,
  computeLineHmac,
  MAX_ROW_BYTES,
  permissionAuditFileName,
  type SealStore,
  sealKeyName,
} from './hmac-chain.ts';

/** One day of the permission audit, and what proves it. */
export interface AuditDay {
  readonly folder: string;
  readonly date: string;
  readonly secret: string;
  readonly seals: SealStore | null;
}

export const auditDayPath = ({ folder, date }: Pick<AuditDay, 'folder' | 'date'>): string =>
  join(folder, permissionAuditFileName(date));

/** `fields` is the JSON text of the row without its codes. */
export function boundRow(secret: string, previous: string, fields: string): string {
  const unsigned = `${fields.slice(0, -1)},"prevHash":"${computeLineHmac(secret, previous)}"}`;
  const line = `${unsigned.slice(0, -1)},"entryHash":"${computeLineHmac(secret, unsigned)}"}`;
  if (Buffer.byteLength(line) > MAX_ROW_BYTES) throw new Error('permission audit entry exceeds the maximum size');
  return line;
}

/** Nothing in here waits: between the last row and the new seal nobody else may write. */
export function appendSealedRow(day: AuditDay, line: string): void {
  appendDurablySync(auditDayPath(day), `${line}\n`);
  day.seals?.write(sealKeyName(day.date), computeDailySeal(day.secret, line));
}
