interface RawEntry {
  fileName: string;
  fileNameRaw?: Uint8Array;
  generalPurposeBitFlag: number;
}

const utf8Flag = 0x0800;

/** Returns the entry's name. Archives without the UTF-8 flag may hold UTF-8 anyway, or GBK. */
export function decodeEntryFileName(entry: RawEntry): string {
  const { fileName, fileNameRaw: raw, generalPurposeBitFlag: flags } = entry;
  if (!raw) return fileName;
  const name = Buffer.from(raw).toString('utf8');
  if (flags & utf8Flag) return name;
  if (!name.includes('\uFFFD') && Buffer.from(name).equals(raw)) return name;
  try {
    return new TextDecoder('gbk').decode(raw);
  } catch {
    return fileName;
  }
}
