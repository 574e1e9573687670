/** A preference that only the page can change. */
export interface PagePreferenceUpdate {
  key: string;
  value: unknown;
}
