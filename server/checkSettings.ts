type Settings = Record<string, string | undefined>;

const isAddress = (value: string, ...protocols: string[]) =>
  URL.canParse(value) && protocols.includes(new URL(value).protocol);
const isWebAddress = (value: string) => isAddress(value, 'http:', 'https:');
const ESCAPING = 'In a password, write # / ? as %23 %2F %3F.';

/** The settings' names, what a usable value is, and what to say otherwise. */
const RULES: [names: RegExp, isUsable: (value: string) => boolean, expected: string][] = [
  [/^PORT$/, (value) => /^\d+$/.test(value) && Number(value) < 2 ** 16, 'a number from 0 to 65535.'],
  [
    /^SITE_URL$/,
    (value) => isWebAddress(value) && new URL(value).pathname === '/',
    'an address without a path, such as https://notes.example.org.',
  ],
  [/^TRUSTED_PROXIES$/, (value) => /^\d$/.test(value), 'the number of proxies in front of the server, such as 1.'],
  // Any other word would leave sign-up open to everybody without a sign.
  [/^SIGN_UP$/, (value) => /^(open|closed)$/i.test(value), '"open" or "closed".'],
  [
    /^SMTP_URL$/,
    (value) => isAddress(value, 'smtp:', 'smtps:'),
    `an address such as smtps://name:password@mail.example.org. ${ESCAPING}`,
  ],
  [
    /^DATABASE_URL$/,
    // The driver also takes a socket's path, and an address whose host stands in its query.
    (value) => /^(\/|socket:)/.test(value) || isAddress(value.replace('@/', '@host/'), 'postgres:', 'postgresql:'),
    `an address such as postgres://owner:password@db.example.org/talvomindra. ${ESCAPING}`,
  ],
  [/^PUSH_CONTACT$/, (value) => isAddress(value, 'mailto:', 'https:'), 'an address such as mailto:you@example.org.'],
  [
    /^PUSH_TRUSTED_HOSTS$/,
    (value) => value.split(',').every((host) => /^(\[[\da-f:.]+\]|[^\s/:@]+)(:\d+)?$/i.test(host.trim())),
    'hosts such as push.example.org:8443, separated by commas.',
  ],
  [/^SIGN_IN_TEST_PROVIDER$/, (value) => /^[01]$/.test(value), '1 or 0.'],
  [/^MAIL_FROM$/, (value) => /[^\s<>@]@[^\s<>@]+>?$/.test(value), 'an email address, such as notes@example.org.'],
  [/^(AI_URL_|CHATGPT_AUTH_URL$)/, isWebAddress, 'an address such as http://127.0.0.1:8080/v1.'],
];

/** One sentence for each setting that cannot work. Values are not repeated, because some hold passwords. */
export function findSettingMistakes(settings: Settings): string[] {
  const isHalfSet = !settings.GOOGLE_CLIENT_ID?.trim() !== !settings.GOOGLE_CLIENT_SECRET?.trim();
  const mistakes = Object.entries(settings).flatMap(([name, value = '']) =>
    RULES.filter(([names, isUsable]) => names.test(name) && value.trim() !== '' && !isUsable(value.trim())).map(
      ([, , expected]) => `${name} must be ${expected}`,
    ),
  );
  return isHalfSet ? [...mistakes, 'GOOGLE_CLIENT_ID and GOOGLE_CLIENT_SECRET work only together.'] : mistakes;
}
