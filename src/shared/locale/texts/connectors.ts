import type { Texts } from '../texts.ts';

/**
 * `connectors.status.` and a status, `connectors.failure.` and the code of a failure, `connectors.refused.`
 * and the reason of a change that was not made.
 */
export const connectorTexts = {
  'connectors.status.disabled': { en: 'Off', zh: '已关闭' },
  'connectors.status.pending': { en: 'Connecting', zh: '连接中' },
  'connectors.status.connected': { en: 'Connected', zh: '已连接' },
  'connectors.status.failed': { en: 'Not working', zh: '连接失败' },
  'connectors.status.needs-auth': { en: 'Sign-in needed', zh: '需要授权' },
  'connectors.status.needs-setup': { en: 'Needs setup', zh: '需要设置' },

  'connectors.failure.authentication': {
    en: 'The server does not accept these credentials. Check its headers.',
    zh: '服务器不接受当前凭据，请检查请求头设置。',
  },
  'connectors.failure.timeout': {
    en: 'The server did not answer in time. NuvikWork keeps trying.',
    zh: '服务器未及时响应，NuvikWork 会继续尝试。',
  },
  'connectors.failure.dns': {
    en: 'There is no server under this address. Check the address or your network.',
    zh: '找不到该地址对应的服务器，请检查地址或网络。',
  },
  'connectors.failure.connection_refused': {
    en: 'Nothing answers at this address. Start the server or check the address.',
    zh: '该地址没有响应，请启动服务器或检查地址。',
  },
  'connectors.failure.connection_reset': {
    en: 'The server broke off the connection. NuvikWork keeps trying.',
    zh: '服务器中断了连接，NuvikWork 会继续尝试。',
  },
  'connectors.failure.tls': {
    en: 'The server’s certificate cannot be trusted. Check the address or your network.',
    zh: '服务器证书不受信任，请检查地址或网络。',
  },
  'connectors.failure.process_not_found': {
    en: 'There is no such program on this computer. Install it or check the command.',
    zh: '此电脑上没有该程序，请安装或检查命令。',
  },
  'connectors.failure.unknown': {
    en: 'The server does not work. What it says may help:',
    zh: '服务器无法正常工作，以下信息或有帮助：',
  },

  'connectors.refused.IDENTITY_CONNECTOR_CONFLICT': {
    en: 'You have a connector of this name. Choose another name.',
    zh: '已存在同名连接器，请换一个名称。',
  },
  'connectors.refused.IDENTITY_CONNECTOR_NOT_FOUND': {
    en: 'This connector is gone.',
    zh: '该连接器已不存在。',
  },
  'connectors.refused.IDENTITY_CONNECTOR_PROTECTED_FIELD': {
    en: 'This connector is managed for you and cannot be changed here.',
    zh: '该连接器由系统管理，无法在此修改。',
  },
  'connectors.refused.IDENTITY_CONNECTOR_ACCESS_DENIED': {
    en: 'Your organisation does not allow this connector.',
    zh: '您的组织不允许使用该连接器。',
  },
} satisfies Texts;
