/** A microphone that hears a steady tone. It replaces the browser's own. */

const streams: MediaStream[] = [];
/** One for all, and never closed: a page may have few of them, and each needs a while to start. */
let context: AudioContext | null = null;

function tone(): MediaStream {
  context ??= new AudioContext();
  const heard = context.createMediaStreamDestination();
  const oscillator = context.createOscillator();
  oscillator.connect(heard);
  oscillator.start();
  return heard.stream;
}

const tracks = () => streams.flatMap((one) => one.getTracks());

export const microphone = {
  /** How many times it was turned on. */
  uses: () => streams.length,
  isOn: () => tracks().some((track) => track.readyState === "live"),
  /** As when it is unplugged. */
  takeAway() {
    for (const track of tracks().filter(({ readyState }) => readyState === "live")) {
      track.stop();
      track.dispatchEvent(new Event("ended"));
    }
  },
};

Object.assign(navigator.mediaDevices, {
  getUserMedia: async () => {
    const stream = tone();
    streams.push(stream);
    return stream;
  },
});
