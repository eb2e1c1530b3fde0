import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

export const defaultQorHome = (): string => join(homedir(), '.qor');

// Everything that Qor keeps for its user lies in this folder.
export const qorHome = (): string => resolve(process.env.QOR_HOME || defaultQorHome());
