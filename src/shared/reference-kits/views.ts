export interface ReferenceKitCategory {
  code: string;
  name: string;
  nameEn: string | null;
  nameCn: string | null;
}

/** Describes a kit in the list of the market. */
export interface ReferenceKitMarketItem {
  id: string;
  name: string;
  nameEn: string | null;
  nameCn: string | null;
  description: string;
  /** The addresses of its pictures. */
  covers: string[];
}

export interface ReferenceKitMarketPage {
  items: ReferenceKitMarketItem[];
  page: number;
  pageSize: number;
  total: number;
  hasMore: boolean;
}

/** The outcome of an operation that a page has asked for. */
export type ReferenceKitResult<Data> =
  | { ok: true; data: Data }
  | {
      ok: false;
      code: string;
      /** What the service said. */
      message?: string;
    };
