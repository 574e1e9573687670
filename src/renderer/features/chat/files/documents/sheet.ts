/** A table as text. */
export interface Sheet {
  name: string;
  rows: string[][];
}

/** As much as somebody looks through before they open the file. */
export const maxSheetRows = 500;
export const maxSheetColumns = 60;
