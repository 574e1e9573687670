/** Says whether a window has cloud drafts that are not saved, and keeps them from changing until released. */
export interface CloudDiscardPreflight {
  status: 'clean' | 'dirty' | 'unknown';
  sideLayoutsSaved: boolean;
  release(): void;
}
