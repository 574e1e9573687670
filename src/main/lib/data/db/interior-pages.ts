import { closeSync, fstatSync, openSync, readSync } from 'node:fs';

// SQLite keeps each table in a tree of pages. The rows are in the leaves, and interior pages hold only the numbers of
// their children and the row ids that separate them. Databases with auto-vacuum also note the parent of each page, so a
// lost interior page can be rebuilt from its children without losing a row.

const interiorTable = 0x05;
const leafTable = 0x0d;
/** The type of a tree page in the list of parents. */
const treeChild = 5;
/** SQLite never uses the page that contains this byte, because it locks it. */
const lockByte = 0x40000000;

/** An unreadable page is put behind all rows, so that copying the table reports the loss. */
const behindAllRows = 2 ** 31;
const maxDepth = 20;

/** Returns new contents for the interior pages of tables that no longer name all their children, by page number. */
export function rebuildInteriorPages(file: string): Map<number, Buffer> {
  const descriptor = openSync(file, 'r');
  try {
    return new InteriorPages(descriptor).rebuild();
  } finally {
    closeSync(descriptor);
  }
}

class InteriorPages {
  readonly #descriptor: number;
  readonly #pageSize: number;
  readonly #usableSize: number;
  readonly #pageCount: number;
  readonly #hasParents: boolean;
  readonly #rebuilt = new Map<number, Buffer>();

  constructor(descriptor: number) {
    this.#descriptor = descriptor;
    const header = Buffer.alloc(100);
    readSync(descriptor, header, 0, header.length, 0);
    const size = header.readUInt16BE(16);
    this.#pageSize = size === 1 ? 65_536 : size;
    this.#usableSize = this.#pageSize - header.readUInt8(20);
    this.#hasParents = this.#pageSize >= 512 && header.readUInt32BE(52) !== 0;
    this.#pageCount = this.#hasParents
      ? Math.floor(fstatSync(descriptor).size / this.#pageSize)
      : 0;
  }

  rebuild(): Map<number, Buffer> {
    const childrenOf = this.#readParents();
    const damaged = new Map(
      [...childrenOf].filter(([page, children]) => page > 1 && !this.#namesAll(page, children)),
    );
    // The lowest pages come first, because the row ids below a page are found through it.
    const visit = (page: number): void => {
      const children = damaged.get(page);
      if (!children) return;
      damaged.delete(page);
      for (const child of children) visit(child);
      const content = this.#build(children);
      if (content) this.#rebuilt.set(page, content);
    };
    for (const page of damaged.keys()) visit(page);
    return this.#rebuilt;
  }

  /** Reads the list of parents, which takes up one page before each group of pages that it describes. */
  #readParents(): Map<number, number[]> {
    const childrenOf = new Map<number, number[]>();
    const groupSize = Math.floor(this.#usableSize / 5);
    const lockPage = lockByte / this.#pageSize + 1;
    for (let first = 2; first <= this.#pageCount; first += groupSize + 1) {
      const list = first === lockPage ? first + 1 : first;
      const entries = this.#read(list);
      for (let index = 0; index < groupSize && list + index < this.#pageCount; index += 1) {
        if (entries[index * 5] !== treeChild) continue;
        const parent = entries.readUInt32BE(index * 5 + 1);
        const siblings = childrenOf.get(parent);
        if (siblings) siblings.push(list + index + 1);
        else childrenOf.set(parent, [list + index + 1]);
      }
    }
    return childrenOf;
  }

  #namesAll(page: number, children: readonly number[]): boolean {
    const content = this.#read(page);
    const named = new Set(readChildren(content));
    return named.size === children.length && children.every((child) => named.has(child));
  }

  #build(pages: readonly number[]): Buffer | undefined {
    const found = pages.map((page) => ({ page, firstRowId: this.#firstRowId(page) }));
    // All children of an index are without row ids.
    if (found.every(({ firstRowId }) => firstRowId === undefined)) return undefined;
    const children = found
      .map(({ page, firstRowId = behindAllRows + page }) => ({ page, firstRowId }))
      .toSorted((a, b) => a.firstRowId - b.firstRowId);
    const last = children.pop()!;
    const content = Buffer.alloc(this.#pageSize);
    let end = this.#usableSize;
    for (const [index, { page }] of children.entries()) {
      const next = children[index + 1] ?? last;
      const cell = Buffer.concat([Buffer.alloc(4), toVarint(next.firstRowId - 1)]);
      cell.writeUInt32BE(page);
      end -= cell.length;
      if (end < 12 + 2 * children.length) return undefined;
      cell.copy(content, end);
      content.writeUInt16BE(end, 12 + 2 * index);
    }
    content.writeUInt8(interiorTable, 0);
    content.writeUInt16BE(children.length, 3);
    content.writeUInt16BE(end % 65_536, 5);
    content.writeUInt32BE(last.page, 8);
    return content;
  }

  /** Returns undefined for a page that is unreadable or belongs to an index. */
  #firstRowId(page: number, depth = 0): number | undefined {
    const content = this.#rebuilt.get(page) ?? this.#read(page);
    const cell = content.readUInt16BE(content[0] === interiorTable ? 12 : 8);
    if (depth > maxDepth || content.readUInt16BE(3) === 0 || cell + 4 > content.length) {
      return undefined;
    }
    if (content[0] === leafTable) return readVarint(content, readVarint(content, cell).end).value;
    if (content[0] !== interiorTable) return undefined;
    const leftmost = this.#firstRowId(content.readUInt32BE(cell), depth + 1);
    return leftmost ?? readVarint(content, cell + 4).value;
  }

  #read(page: number): Buffer {
    const content = Buffer.alloc(this.#pageSize);
    readSync(this.#descriptor, content, 0, this.#pageSize, (page - 1) * this.#pageSize);
    return content;
  }
}

/** Returns the children that an interior page names, or an empty list for any other page. */
function readChildren(content: Buffer): number[] {
  // The interior pages of tables and of indexes both begin their cells with the child's number.
  if (content[0] !== interiorTable && content[0] !== 0x02) return [];
  const count = content.readUInt16BE(3);
  if (12 + 2 * count > content.length) return [];
  const cells = Array.from({ length: count }, (_, index) => content.readUInt16BE(12 + 2 * index));
  if (cells.some((cell) => cell + 4 > content.length)) return [];
  return [...cells.map((cell) => content.readUInt32BE(cell)), content.readUInt32BE(8)];
}

/** Reads an integer of SQLite's format: seven bits in each byte, the highest first, and eight in a ninth. */
function readVarint(content: Buffer, start: number): { value: number; end: number } {
  let value = 0;
  for (let index = start; index < start + 8; index += 1) {
    const byte = content[index] ?? 0;
    value = value * 128 + (byte & 127);
    if (byte < 128) return { value, end: index + 1 };
  }
  return { value: value * 256 + (content[start + 8] ?? 0), end: start + 9 };
}

function toVarint(value: number): Buffer {
  const bytes = [value % 128];
  for (let left = Math.floor(value / 128); left > 0; left = Math.floor(left / 128)) {
    bytes.unshift((left % 128) + 128);
  }
  return Buffer.from(bytes);
}
