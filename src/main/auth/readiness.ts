/** Tells whether requests can be made for the identity. */
export interface BusinessIdentityReadiness {
  /** Identifies the identity and its version; null if nobody is signed in. */
  boundaryKey: string | null;
  /** `recovering` means that a refresh or calibration is in flight. */
  state: 'ready' | 'recovering' | 'unavailable';
}
