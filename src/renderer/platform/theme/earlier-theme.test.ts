import { afterEach, expect, it } from 'vitest';
import { adoptEarlierTheme } from './earlier-theme.ts';

afterEach(() => localStorage.clear());

it.each<[theme: string | undefined, brightness: string | undefined, adopted: string | null]>([
  ['dark-glass', undefined, '"dark"'],
  ['classic-light', '"auto"', '"system"'],
  [undefined, '"dark"', '"dark"'],
  ['"light"', undefined, '"light"'],
  ['neon', '"loud"', 'neon'],
  [undefined, undefined, null],
])('converts the theme %s with the brightness %s', (theme, brightness, adopted) => {
  if (theme) localStorage.setItem('theme', theme);
  if (brightness) localStorage.setItem('preferences:theme-brightness', brightness);
  adoptEarlierTheme();
  adoptEarlierTheme();
  expect(localStorage.getItem('theme')).toBe(adopted);
});
