// The main process calls this as the boot goes on.
Object.assign(globalThis, {
  __qorSetSplashStatus(text: string) {
    document.querySelector('[role=status]')!.textContent = text;
  },
});
