interface BoardEmoji {
  name: string
  /** The character written to the room. */
  unicode: string
  /** Other characters that are read as this name. U+FE0F never counts. */
  variants?: string[]
  aliases?: string[]
}

/** Reactions outside this table aren't mirrored. */
const BOARD_EMOJI_MAP: BoardEmoji[] = [
  { name: '100', unicode: '💯' },
  { name: 'thumbs_up', unicode: '👍', aliases: ['+1', 'thumbsup'] },
  { name: 'thumbs_down', unicode: '👎', aliases: ['-1', 'thumbsdown'] },
  { name: 'clap', unicode: '👏' },
  { name: 'wave', unicode: '👋' },
  { name: 'pray', unicode: '🙏' },
  { name: 'muscle', unicode: '💪' },
  { name: 'ok_hand', unicode: '👌' },
  { name: 'point_up', unicode: '👆' },
  { name: 'point_down', unicode: '👇' },
  { name: 'point_left', unicode: '👈' },
  { name: 'point_right', unicode: '👉' },
  { name: 'raised_hands', unicode: '🙌' },
  { name: 'shrug', unicode: '🤷' },
  { name: 'facepalm', unicode: '🤦' },
  { name: 'heart', unicode: '❤\ufe0f' },
  { name: 'smile', unicode: '😊', aliases: ['slightly_smiling_face'] },
  { name: 'laugh', unicode: '😂', variants: ['😆'], aliases: ['laughing', 'satisfied', 'joy'] },
  { name: 'thinking', unicode: '🤔', aliases: ['thinking_face'] },
  { name: 'sad', unicode: '😢', aliases: ['cry', 'white_frowning_face'] },
  { name: 'cry', unicode: '😭', aliases: ['sob'] },
  { name: 'angry', unicode: '😠' },
  { name: 'love_eyes', unicode: '😍', aliases: ['heart_eyes'] },
  { name: 'cool', unicode: '😎', aliases: ['sunglasses'] },
  { name: 'wink', unicode: '😉' },
  { name: 'surprised', unicode: '😮', aliases: ['open_mouth'] },
  { name: 'worried', unicode: '😟' },
  { name: 'confused', unicode: '😕' },
  { name: 'neutral', unicode: '😐', aliases: ['neutral_face'] },
  { name: 'sleeping', unicode: '😴' },
  { name: 'sick', unicode: '🤢', aliases: ['nauseated_face'] },
  { name: 'mind_blown', unicode: '🤯', aliases: ['exploding_head'] },
  { name: 'relieved', unicode: '😌' },
  { name: 'grimace', unicode: '😬', aliases: ['grimacing'] },
  { name: 'rolling_eyes', unicode: '🙄' },
  { name: 'hug', unicode: '🤗', aliases: ['hugging_face'] },
  { name: 'zany', unicode: '🤪', aliases: ['zany_face'] },
  { name: 'check', unicode: '✅', variants: ['✔'], aliases: ['white_check_mark', 'heavy_check_mark'] },
  { name: 'x', unicode: '❌', variants: ['✖'], aliases: ['heavy_multiplication_x'] },
  { name: 'question', unicode: '❓' },
  { name: 'exclamation', unicode: '❗' },
  { name: 'warning', unicode: '⚠\ufe0f' },
  { name: 'stop', unicode: '🛑', aliases: ['octagonal_sign'] },
  { name: 'info', unicode: 'ℹ\ufe0f', aliases: ['information_source'] },
  { name: 'fire', unicode: '🔥' },
  { name: 'star', unicode: '⭐' },
  { name: 'sparkles', unicode: '✨' },
  { name: 'lightning', unicode: '⚡', aliases: ['zap'] },
  { name: 'boom', unicode: '💥' },
  { name: 'eyes', unicode: '👀' },
  { name: 'green_circle', unicode: '🟢', aliases: ['large_green_circle'] },
  { name: 'yellow_circle', unicode: '🟡', aliases: ['large_yellow_circle'] },
  { name: 'red_circle', unicode: '🔴' },
  { name: 'blue_circle', unicode: '🔵', aliases: ['large_blue_circle'] },
  { name: 'white_circle', unicode: '⚪' },
  { name: 'black_circle', unicode: '⚫' },
  { name: 'rocket', unicode: '🚀' },
  { name: 'party', unicode: '🎉', variants: ['🥳'], aliases: ['tada', 'partying_face'] },
  { name: 'confetti', unicode: '🎊', aliases: ['confetti_ball'] },
  { name: 'balloon', unicode: '🎈' },
  { name: 'gift', unicode: '🎁' },
  { name: 'trophy', unicode: '🏆' },
  { name: 'medal', unicode: '🥇', aliases: ['first_place_medal'] },
  { name: 'lightbulb', unicode: '💡', aliases: ['bulb'] },
  { name: 'gear', unicode: '⚙\ufe0f' },
  { name: 'wrench', unicode: '🔧' },
  { name: 'hammer', unicode: '🔨' },
  { name: 'bug', unicode: '🐛' },
  { name: 'link', unicode: '🔗' },
  { name: 'lock', unicode: '🔒' },
  { name: 'unlock', unicode: '🔓' },
  { name: 'key', unicode: '🔑' },
  { name: 'pin', unicode: '📌', aliases: ['pushpin'] },
  { name: 'memo', unicode: '📝' },
  { name: 'clipboard', unicode: '📋' },
  { name: 'calendar', unicode: '📅' },
  { name: 'clock', unicode: '🕐', aliases: ['clock1'] },
  { name: 'hourglass', unicode: '⏳' },
  { name: 'bell', unicode: '🔔' },
  { name: 'megaphone', unicode: '📢', aliases: ['mega'] },
  { name: 'speech_bubble', unicode: '💬', aliases: ['speech_balloon'] },
  { name: 'email', unicode: '📧' },
  { name: 'inbox', unicode: '📥', aliases: ['inbox_tray'] },
  { name: 'outbox', unicode: '📤', aliases: ['outbox_tray'] },
  { name: 'package', unicode: '📦' },
  { name: 'folder', unicode: '📁', aliases: ['file_folder'] },
  { name: 'file', unicode: '📄', aliases: ['page_facing_up'] },
  { name: 'chart_up', unicode: '📈', aliases: ['chart_with_upwards_trend'] },
  { name: 'chart_down', unicode: '📉', aliases: ['chart_with_downwards_trend'] },
  { name: 'coffee', unicode: '☕' },
  { name: 'pizza', unicode: '🍕' },
  { name: 'beer', unicode: '🍺' },
  { name: 'arrow_up', unicode: '⬆\ufe0f' },
  { name: 'arrow_down', unicode: '⬇\ufe0f' },
  { name: 'arrow_left', unicode: '⬅\ufe0f' },
  { name: 'arrow_right', unicode: '➡\ufe0f' },
  { name: 'refresh', unicode: '🔄', aliases: ['arrows_counterclockwise'] },
  { name: 'sun', unicode: '☀\ufe0f', aliases: ['sunny'] },
  { name: 'cloud', unicode: '☁\ufe0f' },
  { name: 'rain', unicode: '🌧\ufe0f', aliases: ['rain_cloud'] },
  { name: 'snow', unicode: '❄\ufe0f', aliases: ['snowflake'] },
  { name: 'rainbow', unicode: '🌈' },
  { name: 'rotating_light', unicode: '🚨' },
  { name: 'ship', unicode: '🚢' },
]

// Names come last, so that one wins over an alias written the same.
const ALIAS_TO_CANONICAL = new Map([
  ...BOARD_EMOJI_MAP.flatMap(({ name, aliases = [] }) => aliases.map((alias) => [alias, name] as const)),
  ...BOARD_EMOJI_MAP.map(({ name }) => [name, name] as const),
])

const CANONICAL_TO_UNICODE = new Map(BOARD_EMOJI_MAP.map(({ name, unicode }) => [name, unicode]))

const UNICODE_TO_CANONICAL = new Map(
  BOARD_EMOJI_MAP.flatMap(({ name, unicode, variants = [] }) =>
    [unicode, ...variants].map((character) => [stripVs16(character), name] as const),
  ),
)

/** The board names an emoji by name or alias, with or without colons, or by its character. */
export function canonicalBoardEmoji(text: string): string | undefined {
  const name = /^:?([\w+-]+):?$/.exec(text.trim())?.[1]
  return name ? ALIAS_TO_CANONICAL.get(name.toLowerCase()) : unicodeToBoardEmoji(text)
}

export function boardEmojiToUnicode(name: string): string | undefined {
  return CANONICAL_TO_UNICODE.get(canonicalBoardEmoji(name) ?? '')
}

export function unicodeToBoardEmoji(character: string): string | undefined {
  return UNICODE_TO_CANONICAL.get(stripVs16(character.trim()))
}

function stripVs16(text: string): string {
  return text.replaceAll('\ufe0f', '')
}
