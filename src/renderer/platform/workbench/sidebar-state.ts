import { atom } from 'jotai';
import { useSyncExternalStore } from 'react';
import * as z from 'zod/mini';
import { storedAtom } from '../storage/page-storage.ts';

export const sidebarWidths = { min: 200, default: 260, max: 420 };

export const sidebarWidthAtom = storedAtom(
  'sidebar-width',
  z.number().check(z.minimum(sidebarWidths.min), z.maximum(sidebarWidths.max)),
  sidebarWidths.default,
);

export const isSidebarShownAtom = storedAtom('sidebar-shown', z.boolean(), true);

/** Holds whether the sidebar is open in a narrow window, where it is a drawer. */
export const isDrawerOpenAtom = atom(false);

const narrowWindow = (): MediaQueryList => matchMedia('(max-width: 760px)');

export function isNarrowWindow(): boolean {
  return narrowWindow().matches;
}

export function useIsNarrow(): boolean {
  return useSyncExternalStore((listener) => {
    const query = narrowWindow();
    query.addEventListener('change', listener);
    return () => query.removeEventListener('change', listener);
  }, isNarrowWindow);
}
