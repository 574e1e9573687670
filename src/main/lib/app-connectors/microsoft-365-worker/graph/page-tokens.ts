const maxTokens = 500;

/** Replaces the long addresses of next pages with short names, which agents repeat without mistakes. */
export class PageTokens {
  readonly #pages = new Map<string, { tool: string; address: string }>();
  #count = 0;

  remember(tool: string, address: string): string {
    const token = `page-${++this.#count}`;
    this.#pages.set(token, { tool, address });
    const [oldest] = this.#pages.keys();
    if (this.#pages.size > maxTokens && oldest) this.#pages.delete(oldest);
    return token;
  }

  open(tool: string, token: string): string {
    const page = this.#pages.get(token);
    if (page?.tool !== tool) {
      throw new Error(`"${token}" is no longer known. Start again without "page"`);
    }
    return page.address;
  }
}
