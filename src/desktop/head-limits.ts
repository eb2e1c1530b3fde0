/** How much a page may say of itself, at most once in each interval. */
export const MAX_TITLE_LENGTH = 1000;
export const MAX_ICONS_TRIED = 4;
/** Of its address, which may hold the icon itself. */
export const MAX_ICON_LENGTH = 131_072;
export const HEAD_INTERVAL_MS = 100;
