import type { Texts } from '../texts.ts';

/** Texts around web sites that are shown inside the application. */
export const guestTexts = {
  'guests.leaveHint': {
    en: 'Keys go to the web page. Press F6 to leave it.',
    zh: '按键会发送到网页。按 F6 可离开网页。',
  },
  'guests.back': { en: 'Back', zh: '后退' },
  'guests.forward': { en: 'Forward', zh: '前进' },
  'guests.reload': { en: 'Reload', zh: '重新加载' },
  'guests.crashed': { en: 'This page has stopped working', zh: '此网页已停止工作' },
  'guests.crashed.text': {
    en: 'Reload it to go on. What you typed in it may be lost.',
    zh: '重新加载即可继续。您在其中输入的内容可能会丢失。',
  },
  'guests.failed': { en: 'The page can’t be opened', zh: '无法打开此网页' },
  'guests.failed.name': {
    en: '{site} was not found. Check the address for typing errors.',
    zh: '找不到 {site}。请检查网址是否有误。',
  },
  'guests.failed.refused': {
    en: '{site} does not answer. Try again later.',
    zh: '{site} 没有响应。请稍后重试。',
  },
  'guests.failed.offline': {
    en: 'You seem to be offline. Check your connection, then try again.',
    zh: '您似乎已离线。请检查网络连接，然后重试。',
  },
  'guests.failed.proxy': {
    en: 'The proxy did not let the page through. Check the proxy in the settings.',
    zh: '代理未放行此网页。请在设置中检查代理。',
  },
  'guests.failed.certificate': {
    en: 'The certificate of {site} is not valid, so the page was not opened. Someone may be trying to read what you send.',
    zh: '{site} 的证书无效，因此未打开该网页。可能有人试图读取您发送的内容。',
  },
  'guests.failed.blocked': {
    en: 'Web pages may not open this address.',
    zh: '网页不得打开此地址。',
  },
  'guests.failed.formAnswer': {
    en: 'This page was the answer to a form and has not been kept. Showing it again means sending the form again.',
    zh: '此网页是提交表单后的结果，未被保留。要再次显示，需要重新提交该表单。',
  },
  'guests.failed.other': {
    en: '{site} could not be loaded ({code}).',
    zh: '无法加载 {site}（{code}）。',
  },
  'guests.says': { en: '{site} says', zh: '{site} 显示' },
  'guests.leave': { en: 'Leave this page?', zh: '要离开此网页吗？' },
  'guests.leave.text': {
    en: 'Changes that you made may not be saved.',
    zh: '您所做的更改可能不会保存。',
  },
  'guests.leave.yes': { en: 'Leave', zh: '离开' },
  'guests.leave.no': { en: 'Stay', zh: '留下' },
  'guests.resend': { en: 'Send the form again?', zh: '要重新提交表单吗？' },
  'guests.resend.text': {
    en: 'This page is the answer to a form that you sent to {site}. Reloading it sends the form again, which can repeat an order, a booking or a payment.',
    zh: '此网页是您向 {site} 提交表单后的结果。重新加载会再次提交该表单，可能导致重复下单、预订或付款。',
  },
  'guests.resend.yes': { en: 'Send again', zh: '重新提交' },
  'guests.login': { en: 'Sign in to {site}', zh: '登录 {site}' },
  'guests.login.yes': { en: 'Sign in', zh: '登录' },
  'guests.login.name': { en: 'User name', zh: '用户名' },
  'guests.login.password': { en: 'Password', zh: '密码' },
  'guests.answer': { en: 'Answer', zh: '回答' },
  'guests.ok': { en: 'OK', zh: '确定' },
} satisfies Texts;
