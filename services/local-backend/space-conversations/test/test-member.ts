import { once } from 'node:events';
import { onTestFinished } from 'vitest';
import type { WebSocket } from 'ws';
import { DEVICE_SOCKET_PATH, type GatewayFrame } from '#shared/device-sync/gateway-frames.ts';
import { decodePushPack } from '#shared/device-sync/push-pack.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import {
  SPACE_INTERACTION_ROUTE,
  SPACE_STREAM,
  type SpaceCommandResult,
  spaceConversationPath,
  type SpaceInteraction,
  type SpaceMessage,
  type SpaceMessagesPage,
  type SpacePush,
} from '#shared/spaces/conversation.ts';
import type { Space } from '#shared/spaces/records.ts';
import { callerOf, type SpaceCaller } from '../../spaces/test-spaces.ts';
import { openMappedSocket, type TestBackend } from '../../test-backend.ts';

/** A member of a space, with a computer that is connected to the device gateway. */
export class TestMember {
  readonly call: SpaceCaller;
  /** What the computer was told about spaces. */
  readonly pushes: SpacePush[] = [];
  readonly space: Pick<Space, 'id' | 'conversation_id'>;
  readonly #socket: WebSocket;
  #lastId = 0;

  private constructor(call: SpaceCaller, space: TestMember['space'], socket: WebSocket) {
    this.call = call;
    this.space = space;
    this.#socket = socket;
    socket.on('message', (data: Buffer) => {
      const frame = JSON.parse(data.toString()) as GatewayFrame;
      if (frame.type !== 'push') return;
      socket.send(JSON.stringify({ type: 'ack', mid: frame.mid, status: 200 }));
      for (const event of decodePushPack(Buffer.from(frame.payload, 'base64')))
        if (event.streamId === SPACE_STREAM)
          this.pushes.push(JSON.parse(Buffer.from(event.data).toString()) as SpacePush);
    });
  }

  static async connect(
    backend: TestBackend,
    identityId: string,
    space: TestMember['space'],
  ): Promise<TestMember> {
    const identity = backend.accounts.identities.find(({ id }) => id === identityId);
    const { accessToken } = backend.signIn(identity);
    const address = serviceOrigins.api + DEVICE_SOCKET_PATH;
    const socket = await openMappedSocket(backend.addressMap, address, accessToken);
    onTestFinished(() => socket.terminate());
    const device = { id: `desk-${identityId}`, name: 'Desk', platform: 'linux', version: '1' };
    socket.send(JSON.stringify({ type: 'register', device }));
    await once(socket, 'message');
    return new TestMember(callerOf(backend, identityId), space, socket);
  }

  get #path(): string {
    return spaceConversationPath(this.space.id);
  }

  async read(query = ''): Promise<SpaceMessagesPage> {
    return (await this.call<SpaceMessagesPage>('GET', `${this.#path}/messages?${query}`)).data;
  }

  /** Returns the messages that have not been removed. */
  async messages(): Promise<SpaceMessage[]> {
    return (await this.read()).messages.filter(({ visibility }) => visibility === 'active');
  }

  async command(command: object): Promise<SpaceCommandResult> {
    const body = { commandId: crypto.randomUUID(), ...command };
    return (await this.call<SpaceCommandResult>('POST', `${this.#path}/commands`, body)).data;
  }

  send(text: string, more: object = {}): Promise<SpaceCommandResult> {
    const message = { text, files: [], replyTo: null, isForAssistant: true };
    return this.command({ kind: 'send', ...message, ...more });
  }

  /** Answers a question over the device gateway. */
  async answer(outputId: string, reply: SpaceInteraction['reply']) {
    const { id: spaceId, conversation_id: conversationId } = this.space;
    const interaction: SpaceInteraction = { spaceId, conversationId, outputId, reply };
    const id = ++this.#lastId;
    const payload = Buffer.from(JSON.stringify(interaction)).toString('base64');
    this.#socket.send(
      JSON.stringify({ type: 'call', id, route: SPACE_INTERACTION_ROUTE, payload }),
    );
    for (;;) {
      const [data] = (await once(this.#socket, 'message')) as [Buffer];
      const frame = JSON.parse(data.toString()) as GatewayFrame;
      if (frame.type !== 'answer' || frame.id !== id) continue;
      const body: unknown = JSON.parse(Buffer.from(frame.payload, 'base64').toString());
      return { status: frame.status, body };
    }
  }
}

/** Returns the JSON lines of an assistant's message. */
export function linesOf({ structuredContent = '' }: SpaceMessage): Record<string, unknown>[] {
  return Buffer.from(structuredContent, 'base64')
    .toString()
    .split('\n')
    .map((line) => JSON.parse(line) as Record<string, unknown>);
}
