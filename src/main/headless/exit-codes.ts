// What a caller of the host without windows can tell from its exit.
export const EXIT_DONE = 0;
/** Something broke, or the run was interrupted: the same command may work another time. */
export const EXIT_FAILED = 1;
/** The command line, or what it was given to read, has to be changed first. */
export const EXIT_REFUSED = 2;
