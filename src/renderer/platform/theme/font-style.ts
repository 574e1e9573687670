import * as z from 'zod/mini';
import { storedAtom } from '../storage/page-storage.ts';

export const fontStyleSchema = z.enum(['sans', 'serif']);

/** The style of the interface's font. `tokens.css` names the fonts. */
export const fontStyleAtom = storedAtom('font-style', fontStyleSchema, 'sans');
