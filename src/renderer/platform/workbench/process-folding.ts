import * as z from 'zod';
import { storedAtom } from '../storage/page-storage.ts';

/** Says what a conversation puts first: the result, with long lists of steps folded, or every step. */
export const processFoldingAtom = storedAtom(
  'process-folding',
  z.enum(['result', 'process']),
  'result',
);
