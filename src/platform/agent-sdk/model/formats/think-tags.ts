const opening = '<think>';
const closing = '</think>';

interface SplitText {
  reasoning: string;
  text: string;
}

/** Separates the reasoning that some servers write into the answer, between tags at its start. */
export class ThinkTags {
  #place: 'start' | 'reasoning' | 'gap' | 'text' = 'start';
  /** What cannot be assigned yet, because it may be a part of a tag. */
  #held = '';

  /** Takes the next piece of the answer. The last one must be marked, because nothing is held back then. */
  split(piece: string, isLast: boolean): SplitText {
    this.#held += piece;
    if (this.#place === 'start') {
      const begun = this.#held.trimStart();
      if (begun.startsWith(opening)) {
        this.#place = 'reasoning';
        this.#held = begun.slice(opening.length);
      } else if (isLast || !opening.startsWith(begun)) this.#place = 'text';
      else return { reasoning: '', text: '' };
    }
    const reasoning = this.#place === 'reasoning' ? this.#takeReasoning(isLast) : '';
    if (this.#place === 'gap') {
      this.#held = this.#held.trimStart();
      if (this.#held !== '') this.#place = 'text';
    }
    return { reasoning, text: this.#place === 'text' ? this.#take(this.#held.length) : '' };
  }

  #takeReasoning(isLast: boolean): string {
    const end = this.#held.indexOf(closing);
    if (end === -1) {
      const tail = isLast ? '' : partOfClosing(this.#held);
      return this.#take(this.#held.length - tail.length);
    }
    const reasoning = this.#take(end);
    this.#take(closing.length);
    this.#place = 'gap';
    return reasoning;
  }

  #take(length: number): string {
    const taken = this.#held.slice(0, length);
    this.#held = this.#held.slice(length);
    return taken;
  }
}

/** Returns the end of the text if the closing tag may begin there. */
function partOfClosing(text: string): string {
  const tail = text.slice(Math.max(0, text.lastIndexOf('<')));
  return closing.startsWith(tail) ? tail : '';
}
