/** What stands in the audit of a day does not prove itself: rows were changed, taken away, or written by another host. */
export class DamagedAuditError extends Error {
  constructor(message: string) {
    super(message);
    this.name = 'DamagedAuditError';
  }
}
