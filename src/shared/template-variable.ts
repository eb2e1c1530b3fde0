// The variables that a server may name in an address template, as the host and the dialog that asks for their values
// read them.
export const TEMPLATE_VARIABLE_LIMITS = { count: 8, valueChars: 512 } as const;

const VARIABLE_CHAR = '(?:[A-Za-z0-9_]|%[0-9A-Fa-f]{2})';
const VARIABLE_NAME = new RegExp(String.raw`^${VARIABLE_CHAR}(?:\.?${VARIABLE_CHAR})*$`);

export const isTemplateVariableName = (name: string): boolean => name.length <= 64 && VARIABLE_NAME.test(name);
