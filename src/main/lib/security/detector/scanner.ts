import { RE2JS } from 're2js';
import { compileKeywords } from './keywords.ts';
import type {
  ByteRange,
  DetectorRule,
  Finding,
  RuleFile,
  ScanResult,
  ScanText,
} from './scan-protocol.ts';

/** A range of UTF-16 units. */
type Range = [start: number, end: number];

interface CompiledRule {
  rule: DetectorRule;
  pattern?: RE2JS;
  path?: RE2JS;
  filter?: RE2JS;
  keywords?: RegExp;
  spansLines: boolean;
}

const maxFindings = 2048;
const multilineSyntax = /\\n|\(\?[a-z]*s|\[\\s\\S\]/;

/** Finds secrets with patterns that run without backtracking, whoever wrote them. */
export class Scanner {
  readonly #rules: CompiledRule[];
  readonly #prefilter: RE2JS | undefined;
  readonly #filter: RE2JS | undefined;

  /** Throws if a pattern is invalid. */
  constructor(file: RuleFile) {
    this.#prefilter = compile(file.prefilter);
    this.#filter = compile(file.filter);
    this.#rules = file.rules.map((rule) => ({
      rule,
      pattern: compile(rule.regex),
      path: compile(rule.path),
      filter: compile(rule.filter),
      keywords: rule.keywords && compileKeywords(rule.keywords),
      spansLines: multilineSyntax.test(rule.regex ?? ''),
    }));
  }

  scan(texts: readonly ScanText[]): ScanResult {
    const findings = texts.flatMap((text) => this.#scanText(text));
    return { complete: findings.length <= maxFindings, findings: findings.slice(0, maxFindings) };
  }

  #scanText({ id: partId, text, attributes: { path } }: ScanText): Finding[] {
    if (path !== '' && this.#prefilter?.test(path)) return [];
    const rules = this.#rules.filter((rule) => rule.path?.test(path) ?? true);
    const matches = new Map(
      rules.map((compiled) => [compiled.rule.id, this.#match(compiled, text)]),
    );
    const found = rules.flatMap(({ rule }) =>
      (rule.skipReport ? [] : matches.get(rule.id)!).flatMap((range) => {
        const groups = (rule.required ?? []).map(({ id, withinLines }) =>
          findNear(text, range, matches.get(id) ?? [], withinLines),
        );
        return groups.some((group) => group.length === 0)
          ? []
          : [{ ruleId: rule.id, range, related: groups.flat() }];
      }),
    );
    const toBytes = createByteConverter(
      text,
      found.flatMap(({ range, related }) => [range, ...related]),
    );
    // Several rules may find the same secret. Their actions may differ, so each keeps its finding.
    return found.map(({ ruleId, range, related }) => ({
      partId,
      ruleId,
      ...toBytes(range),
      related: related.map(toBytes),
    }));
  }

  #match(compiled: CompiledRule, text: string): Range[] {
    const { rule, pattern, filter } = compiled;
    const ranges: Range[] = [];
    if (!pattern) return ranges;
    for (const [offset, end] of findWindows(compiled, text)) {
      const window = text.slice(offset, end);
      // A test is much faster than locating the groups, and most windows hold no secret.
      if (!pattern.test(window)) continue;
      const matcher = pattern.matcher(window);
      while (matcher.find()) {
        const group = rule.secretGroup ?? 0;
        const secret = matcher.group(group);
        if (!secret || filter?.test(secret) || this.#filter?.test(secret)) continue;
        ranges.push([offset + matcher.start(group), offset + matcher.end(group)]);
        if (ranges.length > maxFindings) return ranges;
      }
    }
    return ranges;
  }
}

function compile(pattern: string | undefined): RE2JS | undefined {
  return pattern === undefined ? undefined : RE2JS.compile(pattern, RE2JS.MULTILINE);
}

/** Yields each line with a keyword. For a pattern that spans lines, it yields the rest of the text instead. */
function* findWindows({ keywords, spansLines }: CompiledRule, text: string): Generator<Range> {
  if (!keywords) {
    yield [0, text.length];
    return;
  }
  keywords.lastIndex = 0;
  for (let hit = keywords.exec(text); hit; hit = keywords.exec(text)) {
    const lineEnd = spansLines ? -1 : text.indexOf('\n', keywords.lastIndex);
    const end = lineEnd < 0 ? text.length : lineEnd;
    yield [text.lastIndexOf('\n', hit.index) + 1, end];
    keywords.lastIndex = end;
  }
}

/** Returns the ranges that begin at most `lines` lines away from the given one. */
function findNear(
  text: string,
  [start, end]: Range,
  ranges: Range[],
  lines: number | undefined,
): Range[] {
  if (lines === undefined) return ranges;
  let [before, after] = [start, end - 1];
  for (let count = 0; count <= lines; count++) {
    before = before > 0 ? text.lastIndexOf('\n', before - 1) : -1;
    const next = text.indexOf('\n', after + 1);
    after = next < 0 ? text.length : next;
  }
  return ranges.filter(([position]) => position > before && position <= after);
}

/** Measures the text once for all ranges. */
function createByteConverter(text: string, ranges: Range[]): (range: Range) => ByteRange {
  const offsets = new Map<number, number>();
  let [position, bytes] = [0, 0];
  for (const index of [...new Set(ranges.flat())].toSorted((a, b) => a - b)) {
    bytes += Buffer.byteLength(text.slice(position, index));
    position = index;
    offsets.set(index, bytes);
  }
  return ([start, end]) => ({ startByte: offsets.get(start)!, endByte: offsets.get(end)! });
}
