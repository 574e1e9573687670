/** A sheet whose cells are formatted as text. */
export interface Sheet {
  name: string;
  rows: string[][];
}

/** The preview shows at most this many rows. */
export const maxSheetRows = 500;
export const maxSheetColumns = 60;
