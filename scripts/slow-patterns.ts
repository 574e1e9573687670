type Condition = 'textStart' | 'lineStart' | 'boundary' | 'noBoundary';

/** A place in a regular expression. It matches a character if it has a source, and nothing otherwise. */
interface Node {
  source?: string;
  condition?: Condition;
  next: Node[];
}

interface Part {
  first: Node;
  last: Node;
}

/** From this count on, a limited repetition takes as long as an endless one. */
const manyTimes = 1000;

const assertions: Partial<Record<string, Condition>> = {
  '^': 'textStart',
  [String.raw`\b`]: 'boundary',
  [String.raw`\B`]: 'noBoundary',
};

function join(...parts: Part[]): Part {
  const first: Node = { next: [] };
  let last = first;
  for (const part of parts) {
    last.next.push(part.first);
    last = part.last;
  }
  return { first, last };
}

/** Reads a valid regular expression into the graph of its characters. */
class PatternReader {
  readonly #source: string;
  readonly #flags: string;
  #index = 0;

  constructor(source: string, flags: string) {
    this.#source = source;
    this.#flags = flags;
  }

  readAlternatives(): Part {
    const first: Node = { next: [] };
    const last: Node = { next: [] };
    do {
      const parts: Part[] = [];
      while (!this.#match(/$|[|)]/y)) parts.push(this.#readRepeated());
      const alternative = join(...parts);
      first.next.push(alternative.first);
      alternative.last.next.push(last);
    } while (this.#take(/\|/y));
    return { first, last };
  }

  #match(pattern: RegExp): RegExpExecArray | null {
    pattern.lastIndex = this.#index;
    return pattern.exec(this.#source);
  }

  #take(pattern: RegExp): string | undefined {
    const found = this.#match(pattern)?.[0];
    this.#index += found?.length ?? 0;
    return found;
  }

  #readRepeated(): Part {
    const start = this.#index;
    const single = this.#readSingle();
    const counts = this.#match(/(?:[*+?]|\{(\d+)(,?)(\d*)\})\??/y);
    if (!counts) return single;
    const [quantifier, minimum = Number(quantifier.startsWith('+')), comma, maximum] = counts;
    const isOptional = Number(minimum) === 0;
    const isEndless = /^[*+]/.test(quantifier) || (comma === ',' && !(Number(maximum) < manyTimes));
    const parts = [single];
    if (isEndless || Number(maximum || minimum) > 1) {
      // Two copies show what can follow what, also within a repetition that is repeated itself.
      this.#index = start;
      const again = this.#readSingle();
      if (isEndless) again.last.next.push(again.first);
      parts.push(again);
    }
    this.#index += quantifier.length;
    const { first, last: end } = join(...parts);
    const last: Node = { next: [] };
    end.next.push(last);
    if (isOptional) first.next.push(last);
    if (Number(minimum) < 2) single.last.next.push(last);
    return { first, last };
  }

  #readSingle(): Part {
    const group = this.#take(/\((?:\?(?:<?[=!]|[-a-z]*:|<\w+>))?/y);
    if (group) {
      const part = this.readAlternatives();
      this.#take(/\)/y);
      if (!/[=!]$/.test(group)) return part;
      // Looking ahead takes time, and the match then goes on from where it was.
      const node: Node = { next: group.includes('<') ? [] : [part.first] };
      const last: Node = { next: [] };
      node.next.push(last);
      return { first: node, last };
    }
    const empty = this.#take(/[$^]|\\(?:[bB1-9]|k<\w+>)/y);
    if (empty) {
      const isLine = empty === '^' && this.#flags.includes('m');
      const condition = isLine ? 'lineStart' : assertions[empty];
      const node: Node = { next: [], ...(condition && { condition }) };
      return { first: node, last: node };
    }
    const characters = this.#flags.includes('v')
      ? /\\(?:[pPu]\{[^}]*\}|u[\da-f]{4}|x[\da-f]{2}|[^])|\[(?:\\[^]|\[(?:\\[^]|[^\]\\])*\]|[^\]\\])*\]|[^]/iuy
      : /\\(?:[pPu]\{[^}]*\}|u[\da-f]{4}|x[\da-f]{2}|[^])|\[(?:\\[^]|[^\]\\])*\]|[^]/iuy;
    const node: Node = { source: this.#take(characters)!, next: [] };
    return { first: node, last: node };
  }
}

/** A character that the match may take next, and what a word boundary before it demands. */
interface Place {
  node: Node;
  next?: 'word' | 'other';
}

/** Readable ones come first, because they are shown. */
const samples = [
  'a',
  '0',
  '_',
  'Z',
  ...Array.from({ length: 128 }, (_, code) => String.fromCodePoint(code)),
  '\u00A0',
  'é',
  '中',
  '，',
  '\u2028',
  '😀',
];
const isWord = (character: string): boolean => /\w/.test(character);
const endsLine = (character: string): boolean => /^[\n\r\u2028\u2029]?$/.test(character);

/** Follows a regular expression through texts, in every way in which it could match them. */
class PatternGraph {
  readonly #first: Node;
  readonly #flags: string;
  readonly #isSticky: boolean;
  readonly #places = new Map<Node, Map<Place['next'], Place>>();
  readonly #accepted = new Map<string, Set<string>>();
  readonly #steps = new Map<Place, Map<string, Place[]>>();
  /** The match has not begun. */
  readonly before: Place = { node: { next: [] } };
  readonly alphabet: string[];
  readonly reachable: Map<Place, Set<Place>>;

  constructor(source: string, flags: string) {
    this.#first = new PatternReader(source, flags).readAlternatives().first;
    this.#flags = flags.replaceAll(/[dgmy]/g, '');
    this.#isSticky = flags.includes('y');
    const places = new Set(this.start());
    for (const place of places) {
      for (const sample of samples) for (const next of this.step(place, sample)) places.add(next);
    }
    // One sample is enough for all characters that the expression does not tell apart.
    const alike = new Map<string, string>();
    for (const sample of samples) {
      const steps = Array.from(places, (place) => Number(this.#accepts(place, sample)));
      const key = `${steps.join('')} ${isWord(sample)} ${endsLine(sample)}`;
      if (!alike.has(key)) alike.set(key, sample);
    }
    this.alphabet = [...alike.values()];
    this.reachable = new Map(Array.from(places, (place) => [place, this.#reach(place)]));
  }

  start(): Place[] {
    const first = this.#follow([this.#first], '');
    return this.#isSticky ? first : [this.before, ...first];
  }

  step(place: Place, character: string): Place[] {
    const steps = this.#steps.get(place) ?? new Map<string, Place[]>();
    this.#steps.set(place, steps);
    let found = steps.get(character);
    if (!found) {
      if (place === this.before) found = [place, ...this.#follow([this.#first], character)];
      else found = this.#accepts(place, character) ? this.#follow(place.node.next, character) : [];
      steps.set(character, found);
    }
    return found;
  }

  #accepts({ node: { source }, next }: Place, character: string): boolean {
    if (source === undefined || (next && (next === 'word') !== isWord(character))) return false;
    let characters = this.#accepted.get(source);
    if (!characters) {
      const pattern = new RegExp(`^(?:${source})$`, this.#flags);
      characters = new Set(samples.filter((sample) => pattern.test(sample)));
      this.#accepted.set(source, characters);
    }
    return characters.has(character);
  }

  #follow(nodes: Node[], previous: string): Place[] {
    const found = new Set<Place>();
    const visited = new Set<Place>();
    const visit = (node: Node, next: Place['next']): void => {
      const place = this.#placeAt(node, next);
      if (visited.has(place)) return;
      visited.add(place);
      const { condition, source } = node;
      if (source !== undefined) found.add(place);
      if (condition === 'textStart' && previous !== '') return;
      if (condition === 'lineStart' && !endsLine(previous)) return;
      let demanded = next;
      if (condition === 'boundary' || condition === 'noBoundary') {
        demanded = isWord(previous) === (condition === 'boundary') ? 'other' : 'word';
        if (next && next !== demanded) return;
      }
      if (source === undefined) for (const following of node.next) visit(following, demanded);
    };
    for (const node of nodes) visit(node, undefined);
    return [...found];
  }

  #placeAt(node: Node, next: Place['next']): Place {
    const places = this.#places.get(node) ?? new Map<Place['next'], Place>();
    this.#places.set(node, places);
    const place = places.get(next) ?? { node, ...(next && { next }) };
    places.set(next, place);
    return place;
  }

  #reach(start: Place): Set<Place> {
    const found = new Set<Place>();
    const queue = [start];
    for (const place of queue) {
      for (const next of this.alphabet.flatMap((character) => this.step(place, character))) {
        if (found.has(next)) continue;
        found.add(next);
        queue.push(next);
      }
    }
    return found;
  }

  /** Returns a text that leads to the place. */
  findStart(place: Place): string {
    const starts = this.start();
    if (starts.includes(place)) return '';
    return starts.map((start) => this.findText([start], [place])).find(Boolean) ?? '';
  }

  /** Returns where a text can lead that also leads from the place back to it. */
  findRivals(start: Place): Set<Place> {
    const rivals = new Set<Place>();
    const visited = new Map<Place, Set<Place>>();
    const queue: [Place, Place][] = [[start, start]];
    for (const [one, other] of queue) {
      for (const character of this.alphabet) {
        for (const next of this.step(one, character)) {
          if (next !== start && !this.reachable.get(next)?.has(start)) continue;
          const known = visited.get(next) ?? new Set<Place>();
          visited.set(next, known);
          for (const rival of this.step(other, character)) {
            if (known.has(rival)) continue;
            known.add(rival);
            queue.push([next, rival]);
            if (next === start) rivals.add(rival);
          }
        }
      }
    }
    return rivals;
  }

  /** Returns a text that leads from each place to its target, if there is a short one. */
  findText(starts: readonly Place[], targets: readonly Place[]): string | undefined {
    const queue = [{ places: starts, text: '' }];
    const visited = new Map<Place, unknown>();
    const visit = (places: readonly Place[]): boolean => {
      let level = visited;
      for (const place of places) {
        const inner = (level.get(place) ?? new Map()) as typeof visited;
        level.set(place, inner);
        level = inner;
      }
      const isNew = !level.has(this.before);
      return isNew && Boolean(level.set(this.before, true));
    };
    for (const { places, text } of queue) {
      if (queue.length > 20_000) return undefined;
      for (const character of this.alphabet) {
        let ways: Place[][] = [[]];
        for (const [index, place] of places.entries()) {
          const target = targets[index]!;
          const next = this.step(place, character).filter(
            (each) => each === target || this.reachable.get(each)?.has(target),
          );
          ways = ways.flatMap((way) => next.map((each) => [...way, each]));
        }
        for (const way of ways) {
          if (way.every((place, index) => place === targets[index])) return text + character;
          if (visit(way)) queue.push({ places: way, text: text + character });
        }
      }
    }
    return undefined;
  }
}

/**
 * Returns a text whose repetition takes the regular expression more time than the text is long, if there is one. That is
 * so if the repeated text can lead from one loop into another one, and also stay in either.
 */
export function findSlowText(source: string, flags: string): string | undefined {
  const graph = new PatternGraph(source, flags);
  const loops = [...graph.reachable].filter(([place, reached]) => reached.has(place));
  for (const [one] of loops) {
    const rivals = graph.findRivals(one);
    for (const [other] of loops) {
      if (one === other || !rivals.has(other)) continue;
      const repeated = graph.findText([one, one, other], [one, other, other]);
      if (repeated === undefined) continue;
      const before = graph.findStart(one);
      if (isSlow(new RegExp(source, flags), before, repeated)) return before + repeated;
    }
  }
  return undefined;
}

/** Measures the time of the processor, because the graph simplifies what an expression looks at around a match. */
function isSlow(pattern: RegExp, before: string, repeated: string): boolean {
  const takesLong = (text: string): boolean => {
    const start = process.cpuUsage();
    if (pattern.global) text.replaceAll(pattern, '');
    else pattern.exec(text);
    // Linear time is far below this. On a busy computer, everything takes up to three times as long.
    return process.cpuUsage(start).user > 50_000;
  };
  return ['\0', '', 'x', ' x', '\n\0', '!'].some((after) =>
    // The shortest text already takes too long where each character doubles the time.
    [25, 300, 3000, 20_000].some((length) => {
      const text = before + repeated.repeat(Math.ceil(length / repeated.length)) + after;
      return takesLong(text) && takesLong(text) && takesLong(text);
    }),
  );
}
