import { createDesktopApi } from './desktop-api.ts';

if (window.shell) {
  Object.defineProperty(window, 'desktopApi', { value: createDesktopApi(window.shell) });
}

// The browser's own keys for a reload and a new tab would throw away what the window is doing.
window.addEventListener('keydown', (event) => {
  const hasModifier = (event.ctrlKey || event.metaKey) && !event.shiftKey && !event.altKey;
  if (hasModifier && ['r', 't'].includes(event.key.toLowerCase())) event.preventDefault();
});
