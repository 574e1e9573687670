import type { Texts } from '../texts.ts';

/** Texts of the questions before an agent acts in the user's accounts. `{service}` is a name such as "Google". */
export const accountConfirmationTexts = {
  'accounts.confirm.send': { en: 'Send this through {service}?', zh: '通过 {service} 发送？' },
  'accounts.confirm.delete': { en: 'Delete this in {service}?', zh: '在 {service} 中删除？' },
  'accounts.confirm.share': {
    en: 'Change who has access in {service}?',
    zh: '更改 {service} 中的访问权限？',
  },
  'accounts.confirm.edit': {
    en: 'Write this in {service}, where others can read it?',
    zh: '写入 {service} 中其他人可以看到的位置？',
  },
  'accounts.confirm.editCoverage': {
    en: 'Allows more changes there, for as long as nobody else can read it',
    zh: '允许继续在该处修改，直到有其他人可以查看为止',
  },
  'accounts.confirm.calendar': { en: 'Calendar', zh: '日历' },
  'accounts.confirm.readers': { en: 'Who can read it', zh: '可以看到的人' },
  'accounts.confirm.unknownReaders': {
    en: 'Others, as far as can be told',
    zh: '可能有其他人（无法确认）',
  },
  'accounts.confirm.draft': { en: 'Save a draft to {people}?', zh: '保存给{people}的邮件草稿？' },
  'accounts.confirm.draftReply': {
    en: 'Save a draft as a reply to {people}?',
    zh: '将回复{people}的邮件存为草稿？',
  },
  'accounts.confirm.write': {
    en: 'Save this file to {service}?',
    zh: '将此文件保存到 {service}？',
  },
  'accounts.confirm.recipients': { en: 'To', zh: '收件人' },
  'accounts.confirm.attachments': { en: 'Attachments', zh: '附件' },
  'accounts.confirm.files': { en: 'Files from this computer', zh: '本机文件' },
} satisfies Texts;
