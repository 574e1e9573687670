import type { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import type {
  ReferenceKitDetailView,
  ReferenceKitInputSuggestion,
  ReferenceKitList,
  ReferenceKitProgress,
  ReferenceKitSource,
} from '#shared/reference-kits/records.ts';

/** The name of the document in each kit's folder. Its files are in the folder `assets`. */
export const REFERENCE_KIT_DOCUMENT_FILENAME = 'REFERENCE_KIT.md';

/** The largest document that is read, and the largest answer with a kit's details. */
export const REFERENCE_KIT_DETAIL_MAX_RESPONSE_BYTES = 2 * 1024 * 1024;

export interface ReferenceKitPersonalResource {
  /** The path in the kit's folder, which begins with "assets/". */
  path: string;
  file_name: string;
  file_size: string | number | null;
}

export interface ReferenceKitMarketResource {
  path: string | null;
  downloaded: boolean;
  file_name: string;
  file_type: string | number;
  file_size: string | number | null;
  duration: string | number | null;
  cover_path: string | null;
  cover_origin: string | null;
  origin: string;
}

export interface ReferenceKitCover {
  path: string | null;
  /** The address at the market. */
  origin?: string;
  /** The path of the small picture that was made of a personal kit's cover. */
  thumbnail_path?: string;
}

/** The metadata of a kit, with the keys of the stored document. Keys that it does not know stay. */
export interface ReferenceKitFrontmatter {
  schema: 'reference-kit/v1';
  name: string;
  name_display?: string;
  name_en?: string;
  name_cn?: string;
  version: string;
  description: string;
  created_at: string;
  updated_at: string;
  revision: number;
  recommended_prompt?: string;
  /** The older form of `input_suggestions`. */
  recommended_inputs?: string;
  ext: {
    source: ReferenceKitSource;
    resources: (ReferenceKitMarketResource | ReferenceKitPersonalResource)[];
    last_used_at: string | null;
    covers?: ReferenceKitCover[];
    input_suggestions?: ReferenceKitInputSuggestion[];
    /** The conversation in which the kit was created. */
    source_session_id?: string;
    market?: { id: string };
    tags?: string[];
    categories?: string[];
  };
}

/** A parsed kit document. */
export interface ReferenceKitDocument {
  dirName: string;
  frontmatter: ReferenceKitFrontmatter;
  /** The text after the frontmatter. */
  markdown: string;
  /** Whether the document has another name than its folder. */
  nameMismatch: boolean;
}

export interface ReferenceKitReference {
  /** The real path of the kit's folder. */
  directory: string;
  raw: string;
  doc: ReferenceKitDocument;
}

export interface ReferenceKitEditSource extends ReferenceKitReference {
  /** The path of the document. */
  file: string;
}

/** A folder in the root of the kits, or whatever else takes a name there. */
export interface ReferenceKitEntry {
  name: string;
  marketId: string | null;
}

export interface ReferenceKitScan {
  entries: ReferenceKitEntry[];
  documents: ReferenceKitDocument[];
  unreadable: { name: string; reason: 'read' }[];
}

export interface ReferenceKitDownloadJob {
  url: string;
  /** The file to write, without its extension, which follows from the content. */
  target: string;
  expectedBytes: number | null;
}

export interface ReferenceKitDownload {
  job: ReferenceKitDownloadJob;
  /** The path that was written, with its extension. */
  file: string;
  size: number;
}

export interface ReferenceKitDownloadOptions {
  signal?: AbortSignal;
  /** Called before each request and write. What it throws ends the downloads. */
  check?: () => void;
  onProgress?: (progress: ReferenceKitProgress) => void;
}

/**
 * Downloads the files and returns those that were written. Leaves out addresses that are not on the public internet and
 * files of a type that kits do not hold. Throws "downloadFailed" if a file cannot be had or redirects to such an address.
 */
export type DownloadReferenceKitAssets = (
  jobs: readonly ReferenceKitDownloadJob[],
  options?: ReferenceKitDownloadOptions,
) => Promise<ReferenceKitDownload[]>;

/** Creates the one staging folder that a publication may use. */
export type AllocateStaging = () => Promise<string>;

/** Holds the kits of one identity, each in a folder of its own. */
export interface ReferenceKitRepository {
  readonly root: string;
  /** The market kits that are being added, by their market id. */
  readonly adding: Map<string, ReferenceKitProgress>;
  readonly download: DownloadReferenceKitAssets;
  readonly atomicWrite: typeof writeFileAtomic;
  /** Throws unless the identity that the kits belong to is still active. */
  readonly assertActive: () => void;

  scan(): Promise<ReferenceKitScan>;
  readDocument(name: string): Promise<ReferenceKitEditSource>;
  /** Reads a kit for the agent. Throws a `ReferenceKitLocalReadError` with "not_found" if it is missing. */
  readReference(name: string): Promise<ReferenceKitReference>;
  readDetail(name: string): Promise<ReferenceKitDetailView>;
  /** Returns the newest kits first. */
  list(): Promise<ReferenceKitList>;
  markUsed(
    name: string,
    options?: { now?: string; isCurrent?: () => boolean },
  ): Promise<{ ok: true } | { ok: false; code: 'notFound' }>;
  renamePersonal(
    name: string,
    names: { nameDisplay: string; description: string },
  ): Promise<ReferenceKitList>;
  /** Runs `step` with the kit while no other change of the kits runs. */
  withEditSource<Result>(
    name: string,
    step: (source: ReferenceKitEditSource) => Promise<Result>,
    onNotFound?: () => Error,
  ): Promise<Result>;
  /** Runs `step` with an empty folder beside the kits, which is removed afterwards. */
  withEditStaging<Result>(step: (directory: string) => Promise<Result>): Promise<Result>;
  /**
   * Runs `step`, which fills a staging folder and moves it into the root, while no other change of the kits runs. What is
   * left of the staging folder is removed afterwards.
   */
  withPublication<Result>(
    step: (root: string, allocate: AllocateStaging) => Promise<Result>,
    check?: () => void,
  ): Promise<Result>;
  /** Tells pages and the brand memory that a kit has changed. Publications and renamings do so themselves. */
  announceChange(): void;
  cleanupStaleStaging(): Promise<void>;
  listMemoryDocuments(): Promise<ReferenceKitDocument[]>;
  scanMemoryDocuments(): Promise<{
    documents: ReferenceKitDocument[];
    presentNames: string[];
    unreadable: string[];
  }>;
  dispose(): void;
}

/** One kit as the source of the brand memory. */
export interface ReferenceKitMemoryEntry {
  name: string;
  title: string;
  kind: ReferenceKitSource;
  updatedAt: string;
  sizeBytes: number;
  content: string;
}

export interface ReferenceKitMemorySource {
  listEntries(): Promise<ReferenceKitMemoryEntry[]>;
  scanEntries(): Promise<{
    entries: ReferenceKitMemoryEntry[];
    /** Also holds the kits that exist but cannot be read now. */
    presentNames: string[];
    unreadable: string[];
  }>;
}
