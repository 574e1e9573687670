export interface ScanText {
  id: string;
  text: string;
  /** `path` is empty for the content of a message. */
  attributes: { path: string };
}

/** A range of a text's UTF-8 bytes. The end is exclusive. */
export interface ByteRange {
  startByte: number;
  endByte: number;
}

export interface Finding extends ByteRange {
  partId: string;
  ruleId: string;
  related: ByteRange[];
}

export interface ScanResult {
  complete: boolean;
  findings: Finding[];
}

export interface ScanRequest {
  id: number;
  texts: readonly ScanText[];
}

export interface ScanReply extends ScanResult {
  id: number;
}

export interface DetectorRule {
  id: string;
  description: string;
  regex?: string;
  /** The rule applies only to texts whose path matches this pattern. */
  path?: string;
  /** The rule looks only at lines that contain one of these, in any letter case. */
  keywords?: string[];
  /** Secrets that match this pattern are dropped. */
  filter?: string;
  secretGroup?: number;
  skipReport?: true;
  required?: { id: string; withinLines?: number }[];
  tags?: string[];
  supportsEncryption?: true;
}

export interface RuleFile {
  title: string;
  /** Texts whose path matches this pattern are skipped. */
  prefilter?: string;
  /** Secrets that match this pattern are dropped, whichever rule found them. */
  filter?: string;
  rules: DetectorRule[];
}
