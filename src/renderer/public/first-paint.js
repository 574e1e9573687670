// Sets the theme before the first paint, when the page's own code is still on its way.
{
  const choice = localStorage.getItem('theme');
  const isSystemDark = matchMedia('(prefers-color-scheme: dark)').matches;
  const isDark = choice === '"dark"' || (choice !== '"light"' && isSystemDark);
  document.documentElement.dataset.theme = isDark ? 'dark' : 'light';
  // Linux lacks the fonts that come first in the styles, so the first text would wait for this one.
  const font = document.querySelector('#font');
  if (font && /Linux/.test(navigator.platform)) font.rel = 'preload';
}
