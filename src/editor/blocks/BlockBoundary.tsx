import { Component, type ErrorInfo, type ReactNode } from 'react';
import { StateLine } from '../../kit/States';
import { logger } from '../../shared/logger';
import type { EditorBlock } from '../../shared/records';

interface BlockBoundaryProps {
  block: EditorBlock;
  children: ReactNode;
}

interface State {
  /** The block that was drawn last. Another version of it gets another try. */
  block: EditorBlock;
  hasFailed: boolean;
}

/** Keeps the page in sight when one of its blocks cannot be drawn. */
export class BlockBoundary extends Component<BlockBoundaryProps, State> {
  override state: State = { block: this.props.block, hasFailed: false };

  static getDerivedStateFromProps({ block }: BlockBoundaryProps, state: State): State | null {
    return block === state.block ? null : { block, hasFailed: false };
  }

  static getDerivedStateFromError(): Partial<State> {
    return { hasFailed: true };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo): void {
    logger.error('A block cannot be shown:', { type: this.props.block.type, error: String(error), componentStack });
  }

  override render(): ReactNode {
    if (!this.state.hasFailed) return this.props.children;
    return <StateLine state="failed">This block cannot be shown. Its content is kept.</StateLine>;
  }
}
