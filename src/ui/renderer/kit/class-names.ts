import { clsx } from 'clsx';

// Joins class texts. A caller's class does not replace a kit class of the same property: mark it important ('w-full!').
export const cn = clsx;
