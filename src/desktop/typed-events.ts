/*
 * Keeps one emitter for each event name, made when `on` or `fire` first names it, so events need
 * no registration.
 */
import { Emitter } from '../shared/event.ts';

/** Several events of one object, each with the type of its detail. */
export class TypedEvents<Map extends object> {
  readonly #emitters = new globalThis.Map<keyof Map, Emitter<never>>();

  on = <E extends keyof Map>(event: E, listener: (detail: Map[E]) => void): (() => void) =>
    this.#emitter(event).event(listener);

  /**
   * An event whose detail is undefined is fired with its name alone; every other needs exactly one
   * detail.
   */
  fire<E extends keyof Map>(event: E, ...detail: Map[E] extends undefined ? [] : [Map[E]]): void {
    this.#emitter(event).fire(detail[0] as Map[E]);
  }

  #emitter<E extends keyof Map>(event: E): Emitter<Map[E]> {
    let emitter = this.#emitters.get(event) as Emitter<Map[E]> | undefined;
    if (!emitter) this.#emitters.set(event, (emitter = new Emitter<Map[E]>()) as unknown as Emitter<never>);
    return emitter;
  }
}
