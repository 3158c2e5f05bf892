import { type ComponentType, createElement } from 'react';
import { cx } from './cx';

type ClassName<State> = string | ((state: State) => string | undefined) | undefined;

/** Adds the kit's class in front of the caller's, which may be a function of the primitive's state. */
export function withLook<State>(look: string | undefined, className: ClassName<State>): ClassName<State> {
  return typeof className === 'function' ? (state) => cx(look, className(state)) : cx(look, className);
}

/** A primitive with the kit's look: takes all its properties and its reference, and keeps its display name. */
export function dress<Props extends { className?: ClassName<never> }>(
  Primitive: ComponentType<Props>,
  look: string | undefined,
): ComponentType<Props> {
  const Dressed = (props: Props) => createElement(Primitive, { ...props, className: withLook(look, props.className) });
  Dressed.displayName = Primitive.displayName ?? Primitive.name;
  return Dressed;
}
