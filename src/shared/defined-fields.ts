/** The same record without the fields that hold nothing, so that a copy or a comparison does not see them. */
export const definedFields = <T extends object>(record: T): T =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T;
