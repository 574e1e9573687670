import * as z from 'zod/mini';
import { readStored, writeStored } from '../storage/page-storage.ts';

/** Earlier versions had several looks for each brightness, and stored their names as plain text. */
const looks = ['', '-glass', '-parchment'];
const earlierThemes = new Map<string | null, 'light' | 'dark' | 'system'>([
  ['system', 'system'],
  ['classic-light', 'light'],
  ['classic-dark', 'dark'],
  ...looks.map((look) => [`light${look}`, 'light'] as const),
  ...looks.map((look) => [`dark${look}`, 'dark'] as const),
]);
const brightnessKey = 'preferences:theme-brightness';

/** Converts the theme that the user chose in an earlier version. Invalid values are ignored. */
export function adoptEarlierTheme(): void {
  const brightness = readStored(brightnessKey, z.enum(['light', 'dark', 'auto']));
  const named = earlierThemes.get(readText('theme'));
  const theme = brightness === 'auto' ? 'system' : (brightness ?? named);
  if (theme === undefined) return;
  writeStored('theme', theme);
  writeStored(brightnessKey, undefined);
}

function readText(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}
