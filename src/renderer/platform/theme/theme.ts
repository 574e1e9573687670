import { atom, getDefaultStore } from 'jotai';
import * as z from 'zod/mini';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { storedAtom } from '../storage/page-storage.ts';
import { adoptEarlierTheme } from './earlier-theme.ts';
import { fontStyleAtom } from './font-style.ts';

export const themeChoiceSchema = z.enum(['system', 'light', 'dark']);

/** `public/first-paint.js` reads the same entry before the first paint. */
export const themeChoiceAtom = storedAtom('theme', themeChoiceSchema, 'system');

const systemTheme = (): MediaQueryList => matchMedia('(prefers-color-scheme: dark)');

const systemChanges = atom(0);
systemChanges.onMount = (set) => {
  const system = systemTheme();
  const count = (): void => set((changes) => changes + 1);
  system.addEventListener('change', count);
  return () => system.removeEventListener('change', count);
};

export const resolvedThemeAtom = atom((get) => {
  get(systemChanges);
  const choice = get(themeChoiceAtom);
  if (choice !== 'system') return choice;
  return systemTheme().matches ? 'dark' : 'light';
});

/** Applies the chosen theme and font to the document until disposed. */
export function followTheme(): Dispose {
  adoptEarlierTheme();
  const store = getDefaultStore();
  const apply = (): void => {
    const { dataset } = document.documentElement;
    dataset.theme = store.get(resolvedThemeAtom);
    dataset.font = store.get(fontStyleAtom);
  };
  apply();
  const disposals = [resolvedThemeAtom, fontStyleAtom].map((value) => store.sub(value, apply));
  return () => disposeAll(disposals);
}
