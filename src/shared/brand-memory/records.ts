/** The longest text that the user can save as their brand memory. */
export const maxBrandMemoryLength = 50_000;
/** The largest logo. */
export const MAX_LOGO_BYTES = 2 * 1024 * 1024;

/** What the form suggests for the lists of a brand's details. */
export type BrandOptions = Record<
  'imageTypes' | 'mainCategories' | 'publishPlatforms' | 'salesRegions' | 'videoTypes',
  string[]
>;

export type BrandMemoryFailure = 'conflict' | 'failed' | 'noModel' | 'storage' | 'timeout';

/** The state of the latest generation. */
export interface BrandMemoryJob {
  status: 'failed' | 'running';
  /** When the user asked for it or, without them, when it began. */
  startedAt: string | null;
  reason?: BrandMemoryFailure;
}

export interface BrandMemoryGenerationState {
  job: BrandMemoryJob | null;
  /** Set from the user's request until its end. */
  manualRequestedAt: string | null;
}

export interface BrandMemoryDocument {
  /** Counts the changes of the text. */
  revision: number;
  /** Markdown. */
  body: string;
  updatedAt: string | null;
  /** What the user has written last, which a generation may have replaced. */
  ownBody: string | null;
}

export interface BrandMemoryView extends BrandMemoryDocument {
  generation: BrandMemoryGenerationState;
}
