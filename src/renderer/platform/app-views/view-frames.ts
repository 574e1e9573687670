import { ViewFrames } from '../embedded-apps/view-frames.ts';
import type { ViewSession } from './view-session.ts';

/** The views of applications in this window. Each one is kept while its tab is open. */
export const viewFrames = new ViewFrames<ViewSession>();
