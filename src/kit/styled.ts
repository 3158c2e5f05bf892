import { type ComponentType, createElement } from 'react';
import { cx } from './cx';

type ClassName<State> = string | ((state: State) => string | undefined) | undefined;

/** Adds the kit's class in front of the caller's, which may be a function of the primitive's state. */
export function mergeClassName<State>(base: string | undefined, className: ClassName<State>): ClassName<State> {
  return typeof className === 'function' ? (state) => cx(base, className(state)) : cx(base, className);
}

/** A primitive with the kit's base: takes all its properties and its reference, and keeps its display name. */
export function styled<Props extends { className?: ClassName<never> }>(
  Primitive: ComponentType<Props>,
  base: string | undefined,
): ComponentType<Props> {
  const Styled = (props: Props) =>
    createElement(Primitive, { ...props, className: mergeClassName(base, props.className) });
  Styled.displayName = Primitive.displayName ?? Primitive.name;
  return Styled;
}
