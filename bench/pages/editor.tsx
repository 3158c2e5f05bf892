/*
 * Reads the address's query and renders one of three editors into the page, so that they can be
 * measured over texts of the same length. The plain editor and the text area get the same
 * generated lines; the page editor gets blocks made from them.
 */
import '../../src/kit/base.css';
import { createRoot } from 'react-dom/client';
import { ThemeContext, type ThemeValue } from '../../src/core/theme/ThemeProvider';
import { makeTexts } from './longText';
import { PlainEditor } from './PlainEditor';
import { ScratchPage } from './ScratchPage';

/* One editor over a text of a given length: ours, a plain one, or a bare text area. */

const options = new URLSearchParams(window.location.search);
/**
 * Without parameters this is the page editor in the light theme with a count of 0, which
 * ScratchPage turns into its sample page.
 */
const kind = options.get('kind') ?? 'page';
const count = Number(options.get('blocks') ?? 0);
const theme = options.get('theme') ?? 'light';
for (const element of [document.documentElement, document.body]) element.className = theme;

const THEME: ThemeValue = {
  theme,
  effectiveTheme: theme,
  systemPrefersDark: false,
  isDarkMode: theme === 'dark',
  isSystemTheme: false,
  isLightTheme: theme !== 'dark',
  isDarkTheme: theme === 'dark',
  // The theme is fixed by the address, so the setters do nothing.
  setTheme: () => {},
  toggleTheme: () => {},
  getThemeDisplayName: (name) => name,
};

const root = createRoot(document.querySelector('#root') ?? document.body);
if (kind === 'textarea') {
  root.render(<textarea defaultValue={makeTexts(count).join('\n')} style={{ width: 720, height: '90vh' }} />);
} else if (kind === 'plain') {
  root.render(<PlainEditor texts={makeTexts(count)} />);
} else {
  root.render(
    <ThemeContext value={THEME}>
      <ScratchPage blocks={count} />
    </ThemeContext>,
  );
}
