import { getEnv } from '../environment/environment';

export interface ServerOption {
  env: string;
  /**
   * Like the description, also a message key. The Chinese server's name has no translations, so that its users recognise it
   * in any language.
   */
  name: string;
  iconName: string;
  description: string;
}

const SERVERS: ServerOption[] = [
  {
    env: 'production',
    name: 'Global Server',
    iconName: 'earth',
    description: 'Suitable for users outside mainland China',
  },
  { env: 'production_cn', name: '中国服务器', iconName: 'server', description: '适合中国大陆地区' },
  { env: 'test', name: '国服测试环境', iconName: 'server', description: '公司内网才能访问' },
  { env: 'test_us', name: '美服测试环境', iconName: 'server', description: '可能需要翻墙使用' },
  { env: 'dev', name: '开发环境', iconName: 'server', description: '公司内网才能访问' },
];

/** The environments that a user can choose. Internal ones are only offered if one of them is already in use. */
export function getServerOptions(): ServerOption[] {
  return getEnv().startsWith('production') ? SERVERS.slice(0, 2) : SERVERS;
}
