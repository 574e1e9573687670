/** The address that the user leads to the port for phones. */
export const phoneAddress = 'https://desk.example';

/** A phone's browser behind the address. */
export class TestPhone {
  cookie = '';
  readonly #port: string;

  constructor(localAddress: string | null) {
    this.#port = localAddress!;
  }

  ask(path: string, headers: Record<string, string> = {}, signal?: AbortSignal): Promise<Response> {
    return fetch(this.#port + path, { headers: { cookie: this.cookie, ...headers }, signal });
  }

  async post(path: string, body: object, origin = phoneAddress): Promise<number> {
    return (await this.request(path, body, origin)).status;
  }

  async request(path: string, body: object, origin = phoneAddress): Promise<Response> {
    const headers = { cookie: this.cookie, ...(origin && { origin }) };
    const request = { method: 'POST', headers, body: JSON.stringify(body) };
    const response = await fetch(this.#port + path, request);
    this.cookie = response.headers.get('set-cookie')?.split(';')[0] ?? this.cookie;
    return response;
  }

  async state(): Promise<unknown> {
    return ((await (await this.ask('/api/access')).json()) as { state: unknown }).state;
  }

  /** Begins a task on a computer and returns its id, or undefined if it was refused. */
  async start(computer: string, text: string, id = text): Promise<string | undefined> {
    const task = { id, computer, prompt: [{ type: 'text', text }] };
    const response = await this.request('/api/tasks', task);
    return response.ok ? ((await response.json()) as { id: string }).id : undefined;
  }

  send(sessionId: string, text: string, id = text): Promise<number> {
    const params = { sessionId, prompt: [{ type: 'text', text }] };
    return this.post('/api/messages', { id, method: 'session/prompt', params });
  }
}
