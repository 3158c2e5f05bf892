// Puts the theme stored on this device on the page before anything is drawn; the application takes over from there.
(() => {
  let theme = null;
  try {
    theme = localStorage.getItem('account_theme') ?? localStorage.getItem('theme');
  } catch {
    // Storage is blocked: the default theme it is.
  }
  const prefersDark = matchMedia('(prefers-color-scheme: dark)').matches;
  const dark = theme === 'dark' || (theme === 'system' && prefersDark);
  const plain = dark || theme === 'light' || theme === 'system';
  document.documentElement.classList.add(...(dark ? ['dark'] : plain ? ['light'] : ['light', 'brand']));
})();
