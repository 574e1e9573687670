export type ThemeFamily = 'light' | 'dark';

/** Returns whether a theme is a light or a dark one. Pages know no finer difference. */
export function getThemeFamily(theme: string): ThemeFamily {
  return theme.toLowerCase().includes('dark') ? 'dark' : 'light';
}
