/** The address of a source names a file or folder of this computer, and no repository elsewhere. */
export const isLocalSourcePath = (address: string): boolean => /^\s*(?:[/\\~.]|[a-z]:|file:)/i.test(address);
