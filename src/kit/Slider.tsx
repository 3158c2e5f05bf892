import { Slider as Primitive } from '@base-ui/react/slider';
import type { ComponentProps, MouseEvent, SyntheticEvent } from 'react';
import styles from './Slider.module.css';
import { mergeClassName } from './styled';

type RootProps = ComponentProps<typeof Primitive.Root<number[]>>;
export type SliderProps = Omit<RootProps, 'children'>;

const isFingerOnTrack = ({ nativeEvent, target }: SyntheticEvent) =>
  (nativeEvent.type === 'touchstart' || (nativeEvent instanceof PointerEvent && nativeEvent.pointerType === 'touch')) &&
  !(target instanceof Element && target.closest(`.${styles.thumb}`));

/** A finger moves the thumb, or taps on the track. The package would set the value of every swipe that begins there. */
const FINGERS = {
  onPointerDownCapture: (event: SyntheticEvent) => isFingerOnTrack(event) && event.stopPropagation(),
  onTouchStartCapture: (event: SyntheticEvent) => isFingerOnTrack(event) && event.stopPropagation(),
  onClick(event: MouseEvent) {
    if (!isFingerOnTrack(event)) return;
    const { clientX, clientY } = event;
    for (const type of ['pointerdown', 'pointerup'])
      event.target.dispatchEvent(new PointerEvent(type, { clientX, clientY, bubbles: true }));
  },
};

/** One thumb for each number of `value`. Its `aria-label` names the thumbs, which are what a screen reader meets. */
export function Slider({ className, 'aria-label': label, ...props }: SliderProps) {
  const thumbs = props.value ?? props.defaultValue ?? [props.min ?? 0];
  return (
    <Primitive.Root className={mergeClassName(styles.slider, className)} {...FINGERS} {...props}>
      <Primitive.Control className={styles.control}>
        <Primitive.Track className={styles.track}>
          <Primitive.Indicator className={styles.filled} />
          {thumbs.map((_, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a thumb is its place in the list
            <Primitive.Thumb key={index} index={index} className={styles.thumb} aria-label={label} />
          ))}
        </Primitive.Track>
      </Primitive.Control>
    </Primitive.Root>
  );
}
