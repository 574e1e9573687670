import { atom } from 'jotai';

export const isSearchOpenAtom = atom(false);
