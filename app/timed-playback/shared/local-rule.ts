import { between, type Fields, fields, isFields, list, number, text, word } from '../../desktop/shared/read'
import { CONTENT_STRATEGIES, type ContentPoolEntry, type ImportedLocalAudioItem, type LocalRecurringRule } from './local-recurring-rule'
import { bounded, filled, filledText, normalizeTime, parseWeekdays } from './rule-reading'

export const LOCAL_RULE_PREFIX = 'local-broadcast:'
/** How many texts a rule may have: more than one for each school day of a term. */
const MAX_POOL = 150
export const MAX_MEDIA_ITEMS = 20

/** A rule made on this PC, by a teacher or a preset; undefined when something that it needs is missing. */
export function normalizeLocalBroadcastRule(given: unknown): LocalRecurringRule | undefined {
  const row = fields(given)
  const metadata = fields(row.metadata)
  const either = [row, metadata]
  const id = text(row.id)
  const scheduleType = (filledText([row], 'scheduleType', 'schedule_type') || 'daily').toLowerCase()
  const scheduleTime = normalizeTime(filled([row], 'scheduleTime', 'schedule_time'))
  const title = text(row.title)
  const isAudio = filled([row], 'messageType', 'message_type') === 'audio'
  const mediaItems = normalizeLocalMediaItems(filled(either, 'mediaItems', 'media_items'))
  const contentPool = normalizeContentPool(filled(either, 'contentPool', 'content_pool'))
  const audioName = isAudio && mediaItems[0] ? `正在播放：${mediaItems[0].name || title}` : ''
  const content = text(row.content) || contentPool[0]?.content || audioName
  const weekdays = scheduleType === 'weekly' ? parseWeekdays(filled([row], 'weekdays', 'scheduleWeekday', 'schedule_weekday')) : []

  if (!id.startsWith(LOCAL_RULE_PREFIX) || !title || !content || !scheduleTime) return undefined
  if (scheduleType !== 'daily' && scheduleType !== 'weekly') return undefined
  if ((isAudio && !mediaItems.length) || (scheduleType === 'weekly' && !weekdays.length)) return undefined
  return {
    id,
    sourceId: id,
    module: 'scheduledBroadcasts',
    title,
    content,
    messageType: isAudio ? 'audio' : 'text',
    mediaUrl: '',
    localMediaUrl: filledText([row], 'localMediaUrl', 'local_media_url') || mediaItems[0]?.localMediaUrl || '',
    mediaItems,
    scheduleType,
    scheduleTime,
    weekdays,
    displayMode: word(row.displayMode, 'banner', 'popup', 'fullscreen'),
    enabled: true,
    enableTts: isAudio ? row.enableTts === true : row.enableTts !== false,
    voiceType: text(row.voiceType) || 'female-lively',
    repeatCount: bounded(row.repeatCount, 1, 1, 20),
    repeatIntervalSec: bounded(row.repeatIntervalSec ?? 3, 0, 0, 300),
    audioVolume: bounded(row.audioVolume ?? row.audio_volume ?? 100, 0, 0, 100),
    popupDuration: bounded(row.popupDuration, 300, 10, 3600),
    contentStrategy: word(filled(either, 'contentStrategy', 'content_strategy'), ...CONTENT_STRATEGIES),
    contentPool,
    templateKey: filledText(either, 'templateKey', 'template_key'),
    safetyCategory: filledText(either, 'safetyCategory', 'safety_category'),
    safetyCategoryLabel: filledText(either, 'safetyCategoryLabel', 'safety_category_label'),
    locallyCreated: true,
    systemPresetKey: filledText([row], 'systemPresetKey', 'system_preset_key'),
    systemPresetLabel: filledText([row], 'systemPresetLabel', 'system_preset_label'),
    systemPresetCustomized: row.systemPresetCustomized === true || row.system_preset_customized === true,
    version: text(row.version) || id,
    metadata: { ...withoutLists(metadata), localOnly: true, priority: 'low' },
  }
}

/** Metadata without the lists of which earlier versions kept further copies there, and sent them along with what was shown. */
function withoutLists({ contentPool, content_pool, mediaItems, media_items, ...rest }: Fields): Fields {
  return rest
}

/** The texts that a rule goes through; a plain text will do for one. `nameless` begins the keys of those that have none. */
export function normalizeContentPool(value: unknown, nameless = 'item'): ContentPoolEntry[] {
  return list(value)
    .slice(0, MAX_POOL)
    .flatMap((given, index) => {
      const entry = [typeof given === 'string' ? { content: given } : fields(given)]
      const content = filledText(entry, 'content', 'text')
      if (!content) return []
      return {
        key: filledText(entry, 'key', 'templateKey', 'template_key') || `${nameless}-${index + 1}`,
        title: filledText(entry, 'title') || '每日安全提醒',
        content,
        category: filledText(entry, 'category', 'safetyCategory', 'safety_category') || 'other',
        categoryLabel: filledText(entry, 'categoryLabel', 'safetyCategoryLabel', 'safety_category_label') || '其他提醒',
      }
    })
}

export function normalizeLocalMediaItems(value: unknown): ImportedLocalAudioItem[] {
  return list(value)
    .slice(0, MAX_MEDIA_ITEMS)
    .flatMap((item, index) => normalizeImportedLocalAudioItem(item, index) ?? [])
}

/** `index` names an item that has no name. */
export function normalizeImportedLocalAudioItem(given: unknown, index: number): ImportedLocalAudioItem | undefined {
  const item = [fields(given)]
  const localMediaUrl = filledText(item, 'localMediaUrl', 'local_media_url', 'url')
  if (!isFields(given) || !localMediaUrl.startsWith('file:')) return undefined
  return {
    id: filledText(item, 'id').slice(0, 120) || `audio-${index + 1}`,
    name: filledText(item, 'name', 'fileName', 'file_name').slice(0, 180) || `音频 ${index + 1}`,
    size: between(number(given.size) || 0, 0, Number.MAX_SAFE_INTEGER),
    localMediaUrl,
  }
}
