import type { Texts } from '../texts.ts';

export const shellTexts = {
  'shell.refused': {
    en: 'This address has been used or has expired. Start the application again to get a new one.',
    zh: '此地址已被使用或已过期。请重新启动应用以获取新地址。',
  },
  'shell.openFile': { en: 'Open a file', zh: '打开文件' },
  'shell.openFolder': { en: 'Choose a folder', zh: '选择文件夹' },
  'shell.save': { en: 'Save as', zh: '另存为' },
  'shell.openAddress': {
    en: 'Open this address in a new tab?',
    zh: '在新标签页中打开此地址？',
  },
  'shell.openButton': { en: 'Open', zh: '打开' },
  'shell.chooseButton': { en: 'Choose', zh: '选择' },
  'shell.saveButton': { en: 'Save', zh: '保存' },
  'shell.up': { en: 'To the folder above', zh: '上一级文件夹' },
  'shell.path': { en: 'Path', zh: '路径' },
  'shell.name': { en: 'Name', zh: '名称' },
  'shell.newFolder': { en: 'New folder', zh: '新建文件夹' },
  'shell.create': { en: 'Create', zh: '创建' },
  'shell.empty': { en: 'Nothing here to choose.', zh: '这里没有可选择的内容。' },
  'shell.replace': {
    en: '“{name}” is already there. Replace it?',
    zh: '“{name}” 已存在。要替换它吗？',
  },
  'shell.home': { en: 'Home', zh: '主目录' },
  'shell.desktop': { en: 'Desktop', zh: '桌面' },
  'shell.documents': { en: 'Documents', zh: '文档' },
  'shell.downloads': { en: 'Downloads', zh: '下载' },
  'shell.computer': { en: 'Computer', zh: '计算机' },
  'shell.unreadable': {
    en: 'This folder cannot be opened. Choose another one.',
    zh: '无法打开此文件夹。请选择其他文件夹。',
  },
} satisfies Texts;
