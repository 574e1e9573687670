/** The workbench packages that the signed-in account may use, relative to the product's API. */
export const effectiveWorkbenchesPath = '/api/v1/workbenches/effective';

/** An entry of the market's answer. The address and the digests serve the installation only. */
export interface MarketWorkbench {
  id: string;
  name: string;
  version: string;
  description?: string;
  enabled?: boolean;
  allowedOrigins?: string[];
  isOfficial?: boolean;
  nameZh?: string;
  descriptionZh?: string;
  author?: string;
  authorZh?: string;
  iconUrl?: string;
  coverUrl?: string;
  fileSize?: number;
  downloadUrl?: string;
  sha256?: string;
  md5?: string;
}

export interface WorkbenchPageAnswer {
  enabled: boolean;
  workbenches: MarketWorkbench[];
  page: { current_page: number; page_size: number; total_size: number; last_page: number };
}
