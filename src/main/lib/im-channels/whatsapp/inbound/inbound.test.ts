import { afterEach, describe, expect, it, vi } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { WhatsAppLibrary, WhatsAppMessage } from '../library/whatsapp-library.ts';
import { clientError, WhatsAppStandIn } from '../test/whatsapp-stand-in.ts';
import { buildChannelData, buildReplyContextFromExt } from './channel-data.ts';
import { CACHE_TTL_MS, GroupMetadataCache, MAX_CACHE_SIZE } from './group-metadata-cache.ts';
import { downloadInboundMedia } from './inbound-media.ts';
import { extractMessageText, getWrappedMessage, unwrapMessage } from './message-content.ts';

const { library } = new WhatsAppStandIn();
const getMessageContentType = (message: object | undefined) =>
  library.getMessageContentType(message as never);
const location = { degreesLatitude: 52.5, degreesLongitude: 13.4 };
const named = { name: 'Café', address: '', comment: 'upstairs' };
const contacts = (...names: string[]) => ({
  contactsArrayMessage: { contacts: names.map((displayName) => ({ displayName })) },
});

afterEach(() => void vi.useRealTimers());

it.each([
  [{ conversation: 'hello' }, 'hello'],
  [{ imageMessage: { caption: 'look' } }, 'look'],
  [{ contactMessage: { displayName: 'Ann' } }, 'Contact: Ann'],
  [{ contactMessage: { vcard: 'BEGIN:VCARD\nFN:Ann Lee\nEND:VCARD' } }, 'Contact: Ann Lee'],
  [contacts('Ann', '', 'Bob'), 'Contacts: Ann, Bob'],
  [contacts('', '', ''), '3 contacts'],
  [contacts(''), 'Contact'],
  [contacts(), ''],
  [{ locationMessage: { ...named, ...location } }, 'Location: Café · upstairs (52.5, 13.4)'],
  [{ liveLocationMessage: { ...named, comment: '', caption: 'here' } }, 'Location: Café · here'],
  [{ locationMessage: location }, 'Location: 52.5, 13.4'],
  [{ locationMessage: {} }, 'Location'],
  [{ buttonsResponseMessage: { selectedDisplayText: '', selectedButtonId: 'yes' } }, 'yes'],
  [{ listResponseMessage: { singleSelectReply: { selectedRowId: 'row' } } }, 'row'],
  [{ interactiveResponseMessage: { nativeFlowResponseMessage: { name: 'flow' } } }, 'flow'],
  [{ reactionMessage: { text: '👍' } }, ''],
])('reads %j as "%s"', (message, text) => {
  expect(extractMessageText(message)).toBe(text);
});

it('finds the message inside others', () => {
  const message = { conversation: 'secret' };
  const wrapped = { ephemeralMessage: { message: { viewOnceMessage: { message } } } };
  expect(unwrapMessage(wrapped, getMessageContentType)).toBe(message);
  expect(getWrappedMessage({ newMessage: { message } }, getMessageContentType)).toEqual({
    key: 'newMessage.message',
    message,
  });
  expect(getWrappedMessage({ ephemeralMessage: {}, ...message }, getMessageContentType)).toBe(
    undefined,
  );
});

it('finds the way back to a conversation', () => {
  const stored = { channelPlatform: 'whatsapp', imConversationId: '49@s.whatsapp.net' } as const;
  expect(buildReplyContextFromExt(stored)).toEqual({
    chatJid: '49@s.whatsapp.net',
    senderJid: '49@s.whatsapp.net',
    messageId: '',
    isDirect: false,
  });
  const replyContext = {
    chatJid: 'g@g.us',
    senderJid: '49@s.whatsapp.net',
    messageId: 'M1',
    isDirect: false,
    groupSubject: '',
    senderLid: '7@lid',
  };
  const built = buildChannelData({ channelId: 'whatsapp', replyContext })!;
  expect(built.data).not.toHaveProperty('groupSubject');
  const channelData = { [built.key]: { ...built.data, outboundTarget: 5 } };
  const chat = { ...stored, channelData, subjectName: 'Book club' };
  expect(buildReplyContextFromExt(chat)).toEqual({ ...replyContext, groupSubject: 'Book club' });
  expect(buildChannelData({ channelId: 'slack', replyContext })).toBeUndefined();
  expect(buildReplyContextFromExt({ ...stored, imConversationId: '' })).toBeUndefined();
});

describe('the groups', () => {
  it('are asked for once in a while, even if that fails', async () => {
    vi.useFakeTimers();
    const cache = new GroupMetadataCache({ log });
    expect(await cache.get('a@g.us')).toBeUndefined();
    const fetch = vi.fn<(id: string) => Promise<{ id: string }>>(async (id) => ({ id }));
    fetch.mockRejectedValueOnce(new Error('not a member'));
    cache.setFetchFunction(fetch);
    expect([await cache.get('a@g.us'), await cache.get('a@g.us')]).toEqual([undefined, undefined]);
    expect(fetch).toHaveBeenCalledTimes(1);
    vi.advanceTimersByTime(CACHE_TTL_MS);
    expect(await cache.get('a@g.us')).toEqual({ id: 'a@g.us' });
    cache.invalidate('a@g.us');
    await cache.get('a@g.us');
    expect(fetch).toHaveBeenCalledTimes(3);
  });

  it('are limited in number', () => {
    const cache = new GroupMetadataCache({ log });
    for (let index = 0; index < MAX_CACHE_SIZE + 5; index += 1) cache.set(`${index}`, undefined);
    expect(cache.stats()).toEqual({ size: MAX_CACHE_SIZE, maxSize: MAX_CACHE_SIZE });
  });
});

it.each([
  ['nothing', Buffer.alloc(0)],
  ['a text', 'text'],
  ['a failure', new Error('gone')],
])('goes on without a file if the download gives %s', async (_name, media) => {
  const whatsapp = new WhatsAppStandIn();
  whatsapp.media = media;
  const mediaDirectory = temporaryDirectory();
  const socket = { updateMediaMessage: async (message: never) => message };
  const deps = { library: whatsapp.library, mediaDirectory, log };
  expect(await downloadInboundMedia(deps, { key: {} }, 'image/png', socket)).toBeUndefined();
});

it('asks the sender’s phone for a file that WhatsApp no longer has', async () => {
  const whatsapp = new WhatsAppStandIn();
  whatsapp.media = clientError(410);
  const socket = {
    async updateMediaMessage(message: WhatsAppMessage) {
      whatsapp.media = Buffer.from('file');
      return message;
    },
  };
  const mediaDirectory = temporaryDirectory();
  const deps = { library: whatsapp.library, mediaDirectory, log };
  expect(await downloadInboundMedia(deps, { key: {} }, 'image/png', socket)).toBeDefined();
});

describe('the address of a file', () => {
  const url = 'https://mmg.whatsapp.net/file';
  const download = async (addresses: object, renewed = addresses) => {
    const toMessage = (imageMessage: object) => ({ key: {}, message: { imageMessage } });
    const deps = {
      mediaDirectory: temporaryDirectory(),
      library: {
        async downloadMediaMessage(...[message, , , { reuploadRequest }]) {
          await reuploadRequest(message);
          return Buffer.from('file');
        },
      } satisfies Pick<WhatsAppLibrary, 'downloadMediaMessage'>,
      log,
    };
    const socket = { updateMediaMessage: async () => toMessage(renewed) };
    return downloadInboundMedia(deps, toMessage(addresses), 'image/png', socket);
  };

  it.each([
    { url: 'http://127.0.0.1:8080/delete' },
    { url: 'https://whatsapp.net.evil.example/', directPath: '/file' },
    { url, directPath: '.evil.example/file' },
    { directPath: '@192.168.0.1/file' },
    { thumbnailDirectPath: ':81/file' },
  ])('never leads elsewhere: %j', async (addresses) => {
    expect(await download({ url, directPath: '/file' })).toMatchObject({ mimeType: 'image/png' });
    expect(await download(addresses)).toBeUndefined();
    expect(await download({ url }, addresses)).toBeUndefined();
  });
});
