import type { MemoryDb } from './memory-db.ts';

/** A passage that answers a search. */
export interface MemorySearchHit {
  /** Relative to the agent's memory directory. */
  path: string;
  startLine: number;
  endLine: number;
  /** From 0 to 1: how much of the query the passage contains. Rare words count more. */
  score: number;
  text: string;
}

const maxTerms = 12;
/** A word that is in more passages than this says little about any of them. */
const maxMatchesPerTerm = 2000;
const maxTextLength = 1500;
/** The index has no shorter terms. */
const trigramLength = 3;

/** "Or" and "in" are parts of many other words. Abbreviations such as "AI" are searched. */
const shortWord = /^[A-Za-z][a-z]?$/;
/** "C++" and "C#" are words, although they end in signs. */
const wordWithSigns = /\b[A-Za-z](?:\+\+|#)/g;

let segmenter: Intl.Segmenter | undefined;

/** Returns the passages that contain parts of the query, best first and then newest first. */
export function findChunks(
  db: MemoryDb,
  query: string,
  { maxResults, minScore }: { maxResults: number; minScore: number },
): MemorySearchHit[] {
  const total = db.prepare<[], number>('SELECT count(*) FROM chunks').pluck().get() ?? 0;
  const scores = new Map<number, number>();
  // SQLite takes the character NUL for the end of the query.
  const phrase = query.replaceAll('\0', ' ').trim();
  const terms = toTerms(phrase);
  const found = terms.map((term) => findRows(db, term));
  const weights = found.map((rows) => Math.log(1 + total / (rows.length || 1)));
  const sum = weights.reduce((a, b) => a + b, 0) || 1;
  for (const [index, rows] of found.entries()) {
    const share = weights[index]! / sum;
    for (const row of rows) scores.set(row, (scores.get(row) ?? 0) + share);
  }
  if (terms.length !== 1 || terms[0] !== phrase) {
    // The exact words come before passages that hold them here and there.
    for (const row of findRows(db, phrase)) scores.set(row, 2);
  }
  const read = db.prepare<[number], Omit<MemorySearchHit, 'score'>>(
    'SELECT path, start_line AS startLine, end_line AS endLine, text FROM chunks WHERE rowid = ?',
  );
  return Array.from(scores)
    .filter(([, score]) => score >= minScore)
    .toSorted(([rowA, a], [rowB, b]) => b - a || rowB - rowA)
    .slice(0, maxResults)
    .flatMap(([row, score]) => {
      const chunk = read.get(row);
      if (!chunk) return [];
      const text = excerpt(chunk.text, [phrase, ...terms]);
      return [{ ...chunk, text, score: Math.round(Math.min(score, 1) * 1000) / 1000 }];
    });
}

/** Splits a query into words, also where no spaces separate them. */
function toTerms(phrase: string): string[] {
  segmenter ??= new Intl.Segmenter('zh', { granularity: 'word' });
  const words = Array.from(segmenter.segment(phrase)).filter(({ isWordLike }) => isWordLike);
  const terms = [
    ...new Set([...(phrase.match(wordWithSigns) ?? []), ...words.map(({ segment }) => segment)]),
  ].filter((term) => !shortWord.test(term));
  return terms.length > 0 ? terms.slice(0, maxTerms) : [phrase];
}

/** Returns the newest passages that contain the term. */
function findRows(db: MemoryDb, term: string): number[] {
  if (term === '') return [];
  if (Array.from(term).length >= trigramLength) {
    return db
      .prepare<[string, number], number>(
        'SELECT rowid FROM chunks_fts WHERE chunks_fts MATCH ? ORDER BY rowid DESC LIMIT ?',
      )
      .pluck()
      .all(`"${term.replaceAll('"', '""')}"`, maxMatchesPerTerm);
  }
  const folded = term.toLowerCase();
  // Every trigram that begins with the short term stands for one place where it occurs.
  const rows = db
    .prepare<[string, string, number], number>(
      'SELECT DISTINCT doc FROM temp.chunk_terms WHERE term >= ? AND term < ? LIMIT ?',
    )
    .pluck()
    .all(folded, `${folded}\u{10FFFF}`, maxMatchesPerTerm);
  if (rows.length < maxMatchesPerTerm) return rows;
  return db
    .prepare<[string, number], number>(
      String.raw`SELECT rowid FROM chunks WHERE text LIKE ? ESCAPE '\' ORDER BY rowid DESC LIMIT ?`,
    )
    .pluck()
    .all(`%${term.replaceAll(/[\\%_]/g, String.raw`\$&`)}%`, maxMatchesPerTerm);
}

/** Shortens a long passage to the part around the first match. */
function excerpt(text: string, terms: readonly string[]): string {
  if (text.length <= maxTextLength) return text;
  const lowered = text.toLowerCase();
  const places = terms
    .map((term) => lowered.indexOf(term.toLowerCase()))
    .filter((place) => place !== -1);
  const start = Math.max(0, (places[0] ?? 0) - maxTextLength / 2);
  return `…${text.slice(start, start + maxTextLength)}…`;
}
