import { expect, it } from 'vitest';
import { validateChatClaim } from './chat-claim.ts';

const tables = { chats: { allowed: ['id', 'name', 'session_namespace'], inPlace: ['id'] } };

it('gives old chats the default namespace, and needs fewer columns in place', () => {
  expect(validateChatClaim({ chats: [{ id: 'a' }] }, { tables, inPlace: true })).toEqual({
    chats: [{ id: 'a', session_namespace: 'standard' }],
  });
});

it.each([
  ['a missing column', [{ id: 'a' }]],
  ['an unknown column', [{ id: 'a', name: '', identity_key: 'v2:' }]],
  ['an empty id', [{ id: '', name: '' }]],
  ['a repeated id', ['x', 'y'].map((name) => ({ id: 'a', name }))],
])('refuses %s', (_, chats) => {
  expect(() => validateChatClaim({ chats }, { tables })).toThrow('CLAIM_CHAT_SOURCE_INVALID');
});
