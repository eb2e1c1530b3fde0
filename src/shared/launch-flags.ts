// What launchers on Windows tell the browser that shows our windows.

/** Some restricted graphics drivers end it before a window is shown. */
export const WINDOWS_SAFE_GPU_FLAGS: readonly string[] = Object.freeze([
  '--disable-gpu',
  '--disable-software-rasterizer',
  '--disable-gpu-compositing',
]);

/** Restricted desktops can refuse its sandbox. For those launchers alone: an installed application keeps the sandbox. */
export const SANDBOX_BYPASS_FLAG = '--no-sandbox';
