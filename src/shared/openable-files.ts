// Which files may be handed to the program that the system has for them. The window offers what the main process then
// checks, so both read these lists.
const words = (text: string): ReadonlySet<string> => new Set(text.trim().split(/\s+/));

const OPENABLE = words(`
  txt md markdown rst log csv tsv json yaml yml toml xml pdf rtf epub
  doc docx xls xlsx ppt pptx odt ods odp pages numbers
  png jpg jpeg gif webp bmp tif tiff heic avif ico
  mp3 wav ogg flac m4a aac opus mp4 m4v mov webm mkv avi`);

/** These run when they are opened, or make another program run. */
const DENIED = words(`
  exe com bat cmd msi msp msix appx scr pif cpl hta lnk url reg inf msc gadget vbs vbe jse wsf wsh ps1 psm1 dll sys
  application jnlp jar app command workflow action scpt pkg mpkg dmg iso
  desktop appimage run sh deb rpm flatpakref snap`);

/** Windows drops dots and blanks from the end of a name. */
const fileExtension = (path: string): string => /\.([^./\\]+?)[. ]*$/.exec(path)?.[1]?.toLowerCase() ?? '';

export const isOpenableFile = (path: string): boolean => OPENABLE.has(fileExtension(path));
export const isDeniedFile = (path: string): boolean => DENIED.has(fileExtension(path));
