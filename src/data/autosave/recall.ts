/** Lets somebody take back a change until it goes out, and again while it waits for the connection. */
export class Recall {
  isAsked = false;
  private isOut = false;
  private end = () => {};
  /** Rejects once the change is taken back. */
  readonly done = new Promise<never>((_, reject) => {
    this.end = () => reject(new Error('The change was taken back.'));
  });

  ask(): void {
    this.isAsked = true;
    if (!this.isOut) this.end();
  }

  /** Sends the change, unless it was taken back. What is answered stays made. */
  async send<Result>(save: () => Promise<Result>): Promise<Result> {
    if (this.isAsked) return this.done;
    this.isOut = true;
    try {
      return await save();
    } catch (error) {
      this.isOut = false;
      if (this.isAsked) this.end();
      throw error;
    }
  }
}
