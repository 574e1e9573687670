import { useEffect, useState } from 'react';
import { afterFirstDrawing } from '../desktop/first-drawing.ts';

/** Returns true when the window has drawn everything else, or at once if the data is known. */
export function useIsDue(isKnown: boolean): boolean {
  const [isDue, setIsDue] = useState(isKnown);
  useEffect(() => (isDue ? undefined : afterFirstDrawing(() => setIsDue(true))), [isDue]);
  return isDue;
}
