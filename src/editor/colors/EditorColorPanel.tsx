/*
 * Lets the user choose a preset, a custom color or none, and reports the choice through onChange;
 * the chosen value itself stays with the parent. The custom part keeps a draft of its own in the
 * text field and the wheel, which counts only once it is applied. Applying also adds the color to
 * the stored list of recent ones, from which it can be applied again. The given value is
 * normalized and resolved for the current theme, and the preview and the contrast line are drawn
 * from that.
 */
import { Check, Palette, TriangleAlert } from 'lucide-react';
import { type KeyboardEvent, useId, useState } from 'react';
import { useTheme } from '../../core/theme/ThemeProvider';
import { cx } from '../../kit/cx';
import {
  type ColorRole,
  type ColorToken,
  EDITOR_COLOR_IDS,
  EDITOR_COLOR_PRESETS,
  getContrastRatio,
  getReadableTextColor,
  normalizeColorToken,
  normalizeEditorHex,
  resolveColorTokenHex,
} from '../../shared/contentColors';
import { colorTokenToCssValue } from './colors';
import styles from './EditorColorPanel.module.css';
import { loadRecentEditorColors, rememberRecentEditorColor } from './recentColors';

/**
 * Fills the custom field and the wheel when the value is not a custom color.
 */
const FIRST_CUSTOM = '#BC2026';
/**
 * Ratios below this show the warning; exactly 4.5 does not.
 */
const LOWEST_CONTRAST = 4.5;

/** The arrow keys' way over the "Default" button and the swatches, wrapping around. */
const STEPS: Readonly<Record<string, number>> = { ArrowRight: 1, ArrowLeft: -1, ArrowDown: 3, ArrowUp: -3 };

/**
 * Only the buttons inside the element that has the handler take part, so the custom and recent
 * colors are not reached by the arrows.
 */
function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const step = STEPS[event.key];
  if (step === undefined) return;
  // Called only for arrow keys, which would otherwise scroll; all other keys keep their usual
  // effect.
  event.preventDefault();
  const buttons = Array.from<Element>(event.currentTarget.querySelectorAll('button'));
  const at = document.activeElement ? buttons.indexOf(document.activeElement) : -1;
  // The length is added because % keeps a negative sign in JavaScript. With 10 buttons, Left from
  // 0 gives (0 - 1 + 10) % 10 = 9, the last one, and Down from 8 gives 21 % 10 = 1.
  const next = buttons[(at + step + buttons.length) % buttons.length];
  if (next instanceof HTMLElement) next.focus();
}

export interface EditorColorPanelProps {
  label: string;
  role: ColorRole;
  value: ColorToken | null | undefined;
  /** What the text stands on, for the contrast line. */
  backgroundHex?: string | null;
  /**
   * Gets null when "Default" is chosen. A custom color arrives here only after it is applied, not
   * while it is typed or picked on the wheel.
   */
  onChange: (color: ColorToken | null) => void;
  disabled?: boolean;
  className?: string;
}

/** Chooses one of the palette's colors, a custom one, or none. */
export function EditorColorPanel({
  label,
  role,
  value,
  backgroundHex,
  onChange,
  disabled = false,
  className = '',
}: EditorColorPanelProps) {
  // The theme is optional, so the panel can also be drawn without a theme provider around it, as
  // its tests do.
  const { isDarkMode } = useTheme({ optional: true });
  const token = normalizeColorToken(value);
  const resolved = resolveColorTokenHex(token, role, isDarkMode ? 'dark' : 'light');

  // The value is read only on mount. If the parent changes it later, the draft in the field stays
  // as it is.
  const [customText, setCustomText] = useState(() => (token?.kind === 'custom' ? token.hex : FIRST_CUSTOM));
  // Kept apart from the text because a color input needs a whole color, while the field may hold a
  // half-typed one. Typing therefore moves the wheel only once the color is applied.
  const [wheel, setWheel] = useState(customText);
  const [recent, setRecent] = useState(loadRecentEditorColors);
  // It is null while the text is not a whole color, and this one value drives the hint, the
  // invalid mark and the disabled Apply button.
  const customHex = normalizeEditorHex(customText);
  const fieldId = useId();

  // The single way by which a custom color is chosen, from Enter, the Apply button or a recent
  // color. The field and the wheel follow, so that a recent color shows in both.
  const applyCustom = (hex: string) => {
    setCustomText(hex);
    setWheel(hex);
    // Stored at once: the choice may close the panel, and another panel may have added a color since it opened.
    setRecent(rememberRecentEditorColor(hex, loadRecentEditorColors()));
    onChange({ kind: 'custom', hex });
  };

  // Contrast is known only for a text color that resolves to a hex value on a known background.
  // Otherwise it is null, and the whole line is left out.
  const contrast = role === 'text' && resolved && backgroundHex ? getContrastRatio(resolved, backgroundHex) : null;
  const isHardToRead = contrast !== null && contrast < LOWEST_CONTRAST;
  // For text, the color is shown on the given background, with a readable color standing in while
  // none is chosen. For a background, the color itself is the ground and the letters get a color
  // readable on it.
  const preview =
    role === 'text'
      ? { color: resolved ?? getReadableTextColor(backgroundHex)?.color, background: backgroundHex ?? undefined }
      : { color: getReadableTextColor(resolved)?.color, background: resolved ?? undefined };

  return (
    <section className={cx(styles.panel, className)} aria-label={`${label} color options`}>
      <header className={styles.header}>
        <span>{label}</span>
        <Palette aria-hidden size={14} />
      </header>

      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would add nothing but its own frame */}
      <div className={styles.presets} role="group" aria-label={`${label} preset colors`} onKeyDown={moveFocus}>
        <button
          type="button"
          className={styles.none}
          aria-label={`Default ${role} color`}
          aria-pressed={token === null}
          disabled={disabled}
          onClick={() => onChange(null)}
        >
          <span aria-hidden className={styles.letter} />
          Default
          {token === null && <Check aria-hidden size={14} />}
        </button>
        {EDITOR_COLOR_IDS.map((id) => {
          // A custom color never marks a swatch, even if its hex equals that of a preset.
          const isChosen = token?.kind === 'preset' && token.id === id;
          const color = colorTokenToCssValue({ kind: 'preset', id }, role);
          return (
            <button
              key={id}
              type="button"
              className={styles.swatch}
              style={{ background: color }}
              title={EDITOR_COLOR_PRESETS[id].label}
              aria-label={`${EDITOR_COLOR_PRESETS[id].label} ${role} color`}
              aria-pressed={isChosen}
              disabled={disabled}
              onClick={() => onChange({ kind: 'preset', id })}
            >
              {isChosen && <Check aria-hidden size={14} className={role === 'text' ? styles.onStrong : undefined} />}
            </button>
          );
        })}
      </div>

      <div className={styles.custom}>
        <input
          type="color"
          aria-label="Custom color wheel"
          value={wheel.toLowerCase()}
          disabled={disabled}
          onChange={(event) => {
            // Fills the draft only. The wheel sends many changes while it is dragged, and each
            // would otherwise reach the parent and the recent colors.
            const hex = normalizeEditorHex(event.target.value);
            if (!hex) return;
            setWheel(hex);
            setCustomText(hex);
          }}
        />
        <label htmlFor={fieldId}>Custom</label>
        <input
          id={fieldId}
          type="text"
          aria-label="Custom hex color"
          maxLength={7}
          placeholder="#RRGGBB"
          value={customText}
          aria-invalid={customHex === null}
          disabled={disabled}
          onChange={(event) => setCustomText(event.target.value)}
          onKeyDown={(event) => {
            // Enter with an unfinished color is left alone. With a whole one, preventing the
            // default keeps a form around the panel from being submitted.
            if (event.key !== 'Enter' || !customHex) return;
            event.preventDefault();
            applyCustom(customHex);
          }}
        />
        <button
          type="button"
          className={styles.apply}
          aria-label="Apply custom color"
          disabled={disabled || customHex === null}
          onClick={() => customHex && applyCustom(customHex)}
        >
          Apply
        </button>
      </div>
      {customHex === null && (
        <p className={styles.hint} role="status">
          Enter a color like #1B2232.
        </p>
      )}

      {recent.length > 0 && (
        <div className={styles.recent}>
          <span>Recent</span>
          {recent.map((hex) => (
            <button
              key={hex}
              type="button"
              className={styles.swatch}
              style={{ background: hex }}
              title={hex}
              aria-label={`Use recent color ${hex}`}
              disabled={disabled}
              onClick={() => applyCustom(hex)}
            />
          ))}
        </div>
      )}

      <div className={styles.preview} style={preview}>
        Aa {resolved ?? 'Default'}
      </div>
      {contrast !== null && (
        <p className={cx(styles.hint, isHardToRead && styles.warning)}>
          {isHardToRead && <TriangleAlert aria-hidden size={14} />}
          Contrast {contrast.toFixed(2)}:1{isHardToRead && '. Low contrast may be hard to read.'}
        </p>
      )}
    </section>
  );
}
